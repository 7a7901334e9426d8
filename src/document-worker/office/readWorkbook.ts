/*
 * Turns a workbook into one piece for each cell that shows something, sheet after sheet. The
 * shared strings, date styles and day count are read first, since cells refer to them by number;
 * then the sheets are listed and their XML is read cell by cell. Leads carry the layout: a heading
 * before a sheet, a new line for a row, a bar between cells.
 */
import { type DocumentPiece, maximumPieces } from '../../shared/documents/documentProtocol.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { dateText, readDateStyles } from './readDateStyles.ts'
import { readOfficeParts } from './readOfficeParts.ts'
import { readRelationships } from './readRelationships.ts'
import { readXml } from './readXml.ts'

const workbookPart = 'xl/workbook.xml'
const wanted =
  /^xl\/(?:workbook\.xml|_rels\/workbook\.xml\.rels|sharedStrings\.xml|styles\.xml|worksheets\/[^/]+\.xml)$/
/** How Japanese words are read aloud. */
const pronunciation = /^rPh$/

/**
 * The open cell as it stands in the XML, collected as text and interpreted only when the cell
 * closes.
 */
interface Cell extends Record<'reference' | 'type' | 'v' | 't' | 'f', string> {
  style: number
}

/** What cells only refer to. */
interface CellValues {
  strings: string[]
  /** Show a number as a date. */
  dateStyles: ReadonlySet<number>
  /** Counts the days from another one on. */
  isMac: boolean
}

/** Each cell with its place. Of a sheet that is too long for the whole text, only the beginning. */
export async function readWorkbook(
  file: Buffer,
  maximumCharacters: number,
): Promise<DocumentPiece[]> {
  const parts = await readOfficeParts(file, wanted)
  const values = {
    strings: readSharedStrings(parts.get('xl/sharedStrings.xml')),
    dateStyles: readDateStyles(parts.get('xl/styles.xml')),
    isMac: /date1904="(?:1|true)"/.test(parts.get(workbookPart) ?? ''),
  }
  return listSheets(parts).flatMap(({ name, part }) => {
    const sheet = cutText(name, 200)
    const cells = readCells(parts.get(part) ?? '', values, { sheet, maximumCharacters })
    // Each sheet has a part of its own. One that is named thousands of times would be read for hours.
    parts.delete(part)
    const heading = `\n\n## Sheet: ${sheet}\n\n`
    // The heading takes the place of the first cell's line break, so that a sheet needs no piece
    // just for its name.
    if (cells[0]) cells[0].lead = heading
    else {
      // A sheet also ends up here when its part is missing or an earlier sheet has already used
      // it.
      const locator = { kind: 'section', section: sheet } as const
      cells.push({ lead: heading, text: '[No readable cells]', locator })
    }
    return cells
  })
}

/**
 * Sheets come in the order of the workbook, not of their file names. One whose id leads nowhere
 * gets the part numbered by its position, so the second falls back to sheet2.xml.
 */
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
  // Without a list of sheets, the worksheet parts themselves are taken, named by their position.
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
      // An empty string keeps its place too, or the numbers in the cells would point to the wrong
      // ones.
      if (name === 'si') strings.push('')
      isText = name === 't'
    },
    closed() {
      isText = false
    },
    text(text) {
      // One string may have several text elements, which are joined.
      if (isText && strings.length > 0) strings[strings.length - 1] += text
    },
  })
  return strings
}

function readCells(
  xml: string,
  values: CellValues,
  { sheet, maximumCharacters }: { sheet: string; maximumCharacters: number },
) {
  const cells: DocumentPiece[] = []
  let cell: Cell = { reference: '', type: '', style: 0, v: '', t: '', f: '' }
  let field = ''
  let lead = '\n'
  let length = 0
  readXml(xml, pronunciation, {
    isFull: () => length > maximumCharacters || cells.length > maximumPieces,
    opened(name, attribute) {
      // The first cell shown in a row starts a line and later ones follow a bar. Empty cells leave
      // the lead alone, so a row with only B1 and D1 gives two pieces, the second after a bar.
      if (name === 'row') lead = '\n'
      if (name === 'c') {
        const reference = attribute('r') || 'cell'
        const style = Number(attribute('s') ?? 0)
        cell = { reference, type: attribute('t') ?? '', style, v: '', t: '', f: '' }
      }
      field = name
    },
    text(text) {
      if (field === 'v' || field === 't' || field === 'f') cell[field] += text
    },
    closed(name) {
      // Without this, white space between elements would be added to the field read last.
      field = ''
      if (name !== 'c') return
      const text = cellText(cell, values)
      if (text === '') return
      const locator = { kind: 'sheet-cell', sheet, cell: cutText(cell.reference, 40) } as const
      cells.push({ lead, text: `${cell.reference}: ${text}`, locator })
      length += text.length
      lead = ' | '
    },
  })
  return cells
}

/**
 * A value of 3 with the formula A1+A2 gives "3 (formula: A1+A2)"; without a stored value only the
 * part in brackets remains.
 */
function cellText(cell: Cell, values: CellValues) {
  const { f } = cell
  const value = valueText(cell, values)
  return f === '' ? value : `${value} (formula: ${f})`.trimStart()
}

function valueText({ type, style, v, t }: Cell, { strings, dateStyles, isMac }: CellValues) {
  // Here v is a position in the shared strings: 2 means the third. A position beyond the end gives
  // an empty text, and the cell is left out unless it has a formula.
  if (type === 's') return strings[Number(v)] ?? ''
  if (type === 'inlineStr') return t
  // Only plain numbers can be dates: 61 in a date style becomes 1900-03-01 when days are not
  // counted from 1904. Other types show v as it is.
  return ['', 'n'].includes(type) && dateStyles.has(style) ? dateText(v, isMac) : v
}
