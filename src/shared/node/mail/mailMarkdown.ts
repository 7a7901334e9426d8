import TurndownService from 'turndown'

/** Turns clean HTML into Markdown. */
export function mailMarkdown(cleanHtml: string) {
  whole = ''
  converter.turndown(`<whole-mail>${cleanHtml}</whole-mail>`)
  return whole.trim()
}

let whole: string

const converter = new TurndownService({
  headingStyle: 'atx',
  bulletListMarker: '-',
  codeBlockStyle: 'fenced',
})

/** Takes it before the converter's own end, which needs minutes for a mail that is full of spaces. */
converter.addRule('whole', {
  // No tag of clean HTML has such a name, so none can end it early.
  filter: ({ nodeName }) => nodeName === 'WHOLE-MAIL',
  replacement(content) {
    whole = content
    return ''
  },
})

converter.addRule('emailTables', {
  filter: 'table',
  replacement: (content) => asBlock(content),
})

converter.addRule('tableSections', {
  filter: ['thead', 'tbody', 'tfoot'],
  replacement: (content) => content,
})

/** Most tables of mails only place things beside each other: each cell is then text of its own. */
converter.addRule('emailLayoutCells', {
  filter: ['tr', 'td', 'th'],
  replacement(content, node) {
    const table = tableOf(node)
    const isRow = node.nodeName === 'TR'
    if (!table?.headingRow) return asBlock(content)
    if (!isRow) {
      const lines = content.split('\n').map((line) => line.trim())
      return ` ${lines.filter(Boolean).join(' ').replaceAll('|', '\\|')} |`
    }
    const row = `|${content}\n`
    return node === table.headingRow ? `${row}|${' --- |'.repeat(node.childNodes.length)}\n` : row
  },
})

/** What is left of a picture that was a link. */
converter.addRule('emptyLinks', {
  filter: (node) => node.nodeName === 'A' && !node.textContent?.trim(),
  replacement: () => '',
})

converter.addRule('inlineEmphasis', {
  filter: (node) => node.nodeName === 'SPAN' && node.hasAttribute('style'),
  replacement(content, node) {
    // Marks hold only within a paragraph.
    if (!content.trim() || content.includes('\n')) return content
    const style = (node as HTMLElement).getAttribute('style') ?? ''
    const isBold = /font-weight\s*:\s*(bold|[6-9]00)\b/i.test(style)
    const isItalic = /font-style\s*:\s*italic\b/i.test(style)
    const bold = isBold ? `**${content}**` : content
    return isItalic ? `*${bold}*` : bold
  },
})

/** The converter's own rule counts the items before each one, which takes minutes for a long list. */
converter.addRule('listItem', {
  filter: 'li',
  replacement(content, node) {
    const marker = node.parentNode?.nodeName === 'OL' ? `${nextNumber(node.parentNode)}. ` : '- '
    const indent = ' '.repeat(marker.length)
    const isFollowed = node.nextSibling !== null
    return `${marker}${content.trim().replace(/\n/g, `\n${indent}`)}${isFollowed ? '\n' : ''}`
  },
})

const lastNumbers = new WeakMap<Node, number>()

function nextNumber(list: Node) {
  const start = Number((list as HTMLElement).getAttribute('start') ?? 1)
  const number = (lastNumbers.get(list) ?? start - 1) + 1
  lastNumbers.set(list, number)
  return number
}

interface Table {
  /** Missing in a table that only arranges things. */
  headingRow: Node | undefined
}
const tables = new WeakMap<Node, Table>()

function tableOf(node: Node) {
  let element: Node | null = node
  while (element && element.nodeName !== 'TABLE') element = element.parentNode
  if (!element) return
  const known = tables.get(element)
  if (known) return known
  const table = { headingRow: findHeadingRow(element) }
  tables.set(element, table)
  return table
}

/** The first row, when it lies in a table head or all of its cells are headings. */
function findHeadingRow(table: Node) {
  const section = firstChildOf(table, ['THEAD', 'TBODY', 'TFOOT', 'TR'])
  const row = section?.nodeName === 'TR' ? section : section && firstChildOf(section, ['TR'])
  if (!row?.firstChild) return
  const cells = [...row.childNodes]
  const isHeading =
    section?.nodeName === 'THEAD' || cells.every(({ nodeName }) => nodeName === 'TH')
  return isHeading ? row : undefined
}

function firstChildOf(parent: Node, names: string[]) {
  let child = parent.firstChild
  while (child && !names.includes(child.nodeName)) child = child.nextSibling
  return child
}

function asBlock(content: string) {
  return `\n\n${content.trim()}\n\n`
}
