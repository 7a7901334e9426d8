import { type Document, stringify, visit } from 'yaml'
import { asMap } from '../asMap.ts'
import type { Frontmatter, FrontmatterDiagnostic } from './memoryDocument.ts'
import { parseYaml } from './parseYaml.ts'
import { readPlainFrontmatter } from './plainFrontmatter.ts'

interface FrontmatterReading {
  frontmatter: Frontmatter
  /** Where the text after the front matter begins. */
  bodyOffset: number
  diagnostics: FrontmatterDiagnostic[]
  /** False when writing the front matter anew would lose some of what the user wrote there. */
  complete: boolean
}

/** Two adjacent lines of hyphens enclose nothing: they belong to the text. */
const blockPattern = /^\ufeff?---\r?\n(?!---\r?(?:\n|$))([\s\S]*?)\r?\n---(?:\r?\n|$)/

/** Reads the front matter of a memory text. Never fails: problems stand in the diagnostics. */
export function readFrontmatter(text: string): FrontmatterReading {
  // Some editors begin a file with an invisible mark that is no part of the text.
  const start = text.startsWith('\ufeff') ? 1 : 0
  const match = text.startsWith('---', start) ? blockPattern.exec(text) : null
  if (!match) return { frontmatter: {}, bodyOffset: start, diagnostics: [], complete: true }
  const bodyOffset = match[0].length
  const block = match[1]!
  const plain = readPlainFrontmatter(block)
  if (plain) return { frontmatter: plain, bodyOffset, diagnostics: [], complete: true }
  // The last line's own end counts for a text that keeps its blank lines.
  return { bodyOffset, ...readYaml(`${block}\n`) }
}

/** The front matter as it stands in a memory text, without the lines that enclose it. */
export function frontmatterBlock(text: string) {
  const match = blockPattern.exec(text)
  if (!match) return undefined
  return { block: match[1]!, start: match[0].indexOf('\n') + 1 }
}

/** The whole text of a memory file. */
export function renderFrontmatterDocument(frontmatter: Frontmatter, body: string) {
  const yaml = stringify(frontmatter, { lineWidth: 0, aliasDuplicateObjects: false })
  // Blank lines go; the indentation of a first line of code stays, because it is what makes it code.
  const text = body.replace(/^(?:\s*\n)?(?: {1,3}(?=\S))?/, '')
  return `---\n${yaml}---\n\n${text}`
}

function readYaml(block: string): Omit<FrontmatterReading, 'bodyOffset'> {
  const diagnostics: FrontmatterDiagnostic[] = []
  let value: unknown
  try {
    const document = parseYaml(block, {
      version: '1.2',
      schema: 'core',
      logLevel: 'error',
      // A tag such as !!binary would give values that no channel and no JSON file can carry.
      resolveKnownTags: false,
    })
    for (const { message, linePos } of document.errors.slice(0, 100))
      diagnostics.push(diagnostic(message, linePos?.[0].line))
    value = toPlainValue(document, block)
  } catch (error) {
    if (!diagnostics.length) diagnostics.push(diagnostic(error instanceof Error && error.message))
  }
  const map = asMap(value)
  const complete = !diagnostics.length && (map !== undefined || value === null)
  return { frontmatter: map ?? {}, diagnostics, complete }
}

const longestWithAliases = 1_000_000

function toPlainValue(document: Document, block: string) {
  keepInexactNumbers(document)
  const value: unknown = document.toJS()
  // An alias inside its own anchor gives a value that contains itself, and a hundred aliases of a long
  // text would fill the memory wherever the value is written out.
  if (block.includes('*') && block.includes('&')) {
    const { length } = JSON.stringify(value)
    if (length > longestWithAliases && length > 2 * block.length)
      throw new Error('The front matter repeats too much by its aliases.')
  }
  return value
}

/**
 * What a number cannot give back stays text. Otherwise the next change of the document would write
 * the telephone number +491701234567 without its plus, and the postal code 01067 without its zero.
 */
function keepInexactNumbers(document: Document) {
  visit(document, {
    Scalar(_, node) {
      if (typeof node.value === 'number' && String(node.value) !== node.source)
        node.value = node.source
    },
  })
}

function diagnostic(message: string | false, line?: number): FrontmatterDiagnostic {
  return {
    code: 'invalid-frontmatter',
    message: (message || 'Frontmatter could not be parsed.').slice(0, 500),
    line: line ?? null,
  }
}
