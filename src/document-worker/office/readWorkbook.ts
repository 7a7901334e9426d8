import { type DocumentPiece, maximumPieces } from '../../shared/documents/documentProtocol.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { readOfficeParts } from './readOfficeParts.ts'
import { readRelationships } from './readRelationships.ts'
import { readXml } from './readXml.ts'

const workbookPart = 'xl/workbook.xml'
const wanted =
  /^xl\/(?:workbook\.xml|_rels\/workbook\.xml\.rels|sharedStrings\.xml|worksheets\/[^/]+\.xml)$/
/** How Japanese words are read aloud. */
const pronunciation = /^rPh$/

/** Each cell with its place. Of a sheet that is too long for the whole text, only the beginning. */
export async function readWorkbook(
  file: Buffer,
  maximumCharacters: number,
): Promise<DocumentPiece[]> {
  const parts = await readOfficeParts(file, wanted)
  const strings = readSharedStrings(parts.get('xl/sharedStrings.xml'))
  return listSheets(parts).flatMap(({ name, part }) => {
    const sheet = cutText(name, 200)
    const cells = readCells(parts.get(part) ?? '', strings, { sheet, maximumCharacters })
    // Each sheet has a part of its own. One that is named thousands of times would be read for hours.
    parts.delete(part)
    const heading = `\n\n## Sheet: ${sheet}\n\n`
    if (cells[0]) cells[0].lead = heading
    else {
      const locator = { kind: 'section', section: sheet } as const
      cells.push({ lead: heading, text: '[No readable cells]', locator })
    }
    return cells
  })
}

function listSheets(parts: ReadonlyMap<string, string>) {
  const targets = readRelationships(parts, workbookPart)
  const sheets: { name: string; part: string }[] = []
  readXml(parts.get(workbookPart) ?? '', null, {
    opened(element, attribute) {
      if (element !== 'sheet') return
      const position = sheets.length + 1
      sheets.push({
        name: attribute('name') || `Sheet ${position}`,
        part: targets.get(attribute('id') ?? '') ?? `xl/worksheets/sheet${position}.xml`,
      })
    },
  })
  if (sheets.length > 0) return sheets
  return [...parts.keys()]
    .filter((name) => name.startsWith('xl/worksheets/'))
    .map((part, index) => ({ name: `Sheet ${index + 1}`, part }))
}

function readSharedStrings(xml = '') {
  const strings: string[] = []
  let isText = false
  readXml(xml, pronunciation, {
    opened(name) {
      if (name === 'si') strings.push('')
      isText = name === 't'
    },
    closed() {
      isText = false
    },
    text(text) {
      if (isText && strings.length > 0) strings[strings.length - 1] += text
    },
  })
  return strings
}

function readCells(
  xml: string,
  strings: string[],
  { sheet, maximumCharacters }: { sheet: string; maximumCharacters: number },
) {
  const cells: DocumentPiece[] = []
  let cell = { reference: '', type: '', v: '', t: '', f: '' }
  let field = ''
  let lead = '\n'
  let length = 0
  readXml(xml, pronunciation, {
    isFull: () => length > maximumCharacters || cells.length > maximumPieces,
    opened(name, attribute) {
      if (name === 'row') lead = '\n'
      if (name === 'c') {
        const reference = attribute('r') || 'cell'
        cell = { reference, type: attribute('t') ?? '', v: '', t: '', f: '' }
      }
      field = name
    },
    text(text) {
      if (field === 'v' || field === 't' || field === 'f') cell[field] += text
    },
    closed(name) {
      field = ''
      if (name !== 'c') return
      const text = cellText(cell, strings)
      if (text === '') return
      const locator = { kind: 'sheet-cell', sheet, cell: cutText(cell.reference, 40) } as const
      cells.push({ lead, text: `${cell.reference}: ${text}`, locator })
      length += text.length
      lead = ' | '
    },
  })
  return cells
}

function cellText({ type, v, t, f }: Record<'type' | 'v' | 't' | 'f', string>, strings: string[]) {
  const value = type === 's' ? (strings[Number(v)] ?? '') : type === 'inlineStr' ? t : v
  return f === '' ? value : `${value} (formula: ${f})`.trimStart()
}
