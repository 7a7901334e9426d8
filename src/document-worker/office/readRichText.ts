import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { decode, encodingExists } from 'iconv-lite'
import { Tokenize } from 'rtf-stream-parser'
import { ToPlainText } from 'rtf-stream-parser/dist/src/ToPlainText.js'
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import { tooLarge } from './readOfficeParts.ts'

/** As the package numbers them. */
const groupStart = 0
const groupEnd = 1

/** Deeper ones are no letter, and each level makes the package slower. */
const deepestNesting = 1000

interface Token {
  type: number
  word?: string
}

/** What the package takes for words: pictures in letters and digits, and facts about the file. */
const wordless = new Set(['pict', 'info', 'objdata', 'themedata', 'datastore'])
/** Cells and rows of a table. */
const separators: Record<string, string> = {
  cell: 'tab',
  nestcell: 'tab',
  row: 'par',
  nestrow: 'par',
}

export async function readRichText(file: Buffer): Promise<DocumentPiece[]> {
  const plain = new ToPlainText({
    decode: (bytes, encoding) => decode(bytes, encodingExists(encoding) ? encoding : 'cp1252'),
    allowCp0: true,
    replaceSymbolFontChars: true,
    warn: () => {},
  })
  const words = await pipeline([file], new Tokenize(), keepWords, plain, text)
  const locator = { kind: 'whole-document' } as const
  return [{ lead: '', text: words.replaceAll('\r\n', '\n').trim(), locator }]
}

async function* keepWords(tokens: AsyncIterable<Token>) {
  let depth = 0
  /** Of the group that is being left out. */
  let wordlessDepth: number | null = null
  for await (const token of tokens) {
    const { type, word = '' } = token
    if (type === groupStart && ++depth > deepestNesting) throw tooLarge()
    if (type === groupEnd && depth === wordlessDepth) wordlessDepth = null
    if (wordless.has(word)) wordlessDepth ??= depth
    if (wordlessDepth === null) yield { ...token, word: separators[word] ?? token.word }
    if (type === groupEnd) depth--
  }
}
