import MarkdownIt, { type Env, type Token } from 'markdown-it'
import {
  holdPipes,
  readFootnote,
  readFootnoteMark,
  readLineBreak,
  readWikilink,
  releasePipes,
} from './markdownRules.ts'

export type MarkdownNode = string | MarkdownElement

/** A part of a text, named by the HTML element that shows it. */
export interface MarkdownElement {
  tag: string
  children: MarkdownNode[]
  /** The address of a link. */
  href?: string
  /** The number of a list's first item. */
  start?: number
  /** The side on which a table's cell stands. */
  align?: 'left' | 'center' | 'right'
  /** Whether a task is done. */
  checked?: boolean
  /** The name of a footnote. */
  label?: string
}

/** Deeper lists and quotes are shown as the text that they were written as. */
const deepestBlock = 24

/**
 * HTML is never read as such: whatever looks like it is text, so that no word is lost and a page
 * drawn from the answer holds nothing but the elements named here.
 */
const parser = new MarkdownIt({ html: false, linkify: true, maxNesting: 100 })
// "notes.md" is a file, not a place in Moldova.
parser.linkify.set({ fuzzyLink: false, fuzzyEmail: false })
parser.linkify.add('www.', {
  validate: (text, at, self) =>
    Math.max(0, self.testSchemaAt(`//www.${text.slice(at)}`, 'http:', 0) - '//www.'.length),
  normalize: (match) => {
    match.url = `http://${match.url}`
  },
})
// Who draws a link decides whether it does anything.
parser.validateLink = () => true
parser.inline.ruler.before('link', 'wikilink', readWikilink)
parser.inline.ruler.before('link', 'footnote_mark', readFootnoteMark)
parser.inline.ruler.before('autolink', 'line_break', readLineBreak)
parser.block.ruler.before('reference', 'footnote', readFootnote, {
  alt: ['paragraph', 'reference'],
})
const readParagraph = parser.block.ruler.getRules('').at(-1)!
parser.block.ruler.before('table', 'depth', (state, line, end, silent) =>
  !silent && state.level >= deepestBlock ? readParagraph(state, line, end, false) : false,
)

/** What other parts of a text say about links: their addresses, and which footnotes there are. */
export type Definitions = Env & { footnotes: Set<string> }

const longestDefinitions = 20_000

/** All lines of a text that could define a link or a footnote. */
export function findDefinitions(markdown: string) {
  if (!markdown.includes(']:')) return ''
  const lines = markdown.match(/^ {0,3}\[[^\]\n]+\]:.*$/gm) ?? []
  return lines.join('\n\n').slice(0, longestDefinitions)
}

export function readDefinitions(lines: string): Definitions {
  const env: Definitions = { footnotes: new Set() }
  for (const [, label] of lines.matchAll(/^ {0,3}\[\^([^\]\s]+)\]:/gm)) env.footnotes.add(label!)
  parser.parse(lines, env)
  return env
}

/** Reads a piece of a text. */
export function parseMarkdown(markdown: string, definitions: Definitions) {
  // A table of many columns and short rows would fill up with a hundred thousand empty cells.
  const tokens = parser.parse(holdPipes(markdown), { ...definitions, tableCellBudget: 1000 })
  return makeTree(tokens)
}

function makeTree(tokens: Token[]) {
  const root: MarkdownElement = { tag: 'root', children: [] }
  const open = [root]
  for (const token of tokens) {
    const parent = open.at(-1)!
    // The paragraphs of a list without empty lines.
    if (token.hidden) continue
    if (token.nesting === 1) {
      const element = makeElement(token)
      parent.children.push(element)
      open.push(element)
    } else if (token.nesting === -1) {
      open.pop()
      if (parent.tag === 'li') findTask(parent)
    } else if (token.type === 'inline') {
      parent.children.push(...makeTree(token.children ?? []))
    } else {
      parent.children.push(makeLeaf(token))
    }
  }
  return root.children
}

function makeElement(token: Token): MarkdownElement {
  const element: MarkdownElement = { tag: token.tag, children: [] }
  for (const [name, value] of token.attrs ?? []) {
    if (name === 'href') element.href = String(value)
    if (name === 'start') element.start = Number(value)
    if (name === 'style') element.align = String(value).split(':')[1] as MarkdownElement['align']
  }
  if (token.type === 'footnote_open') element.label = token.content
  return element
}

function makeLeaf({ type, tag, content }: Token): MarkdownNode {
  const text = releasePipes(content)
  if (type === 'softbreak') return '\n'
  if (type === 'fence' || type === 'code_block') return { tag: 'pre', children: [text] }
  if (type === 'footnote_mark') return { tag, label: content, children: [content] }
  return tag === '' ? text : { tag, children: text ? [text] : [] }
}

/** An item that begins with "[ ]" or "[x]" is a task. */
function findTask(item: MarkdownElement) {
  const first = item.children[0]
  const line = typeof first === 'object' && first.tag === 'p' ? first : item
  const words = line.children[0]
  const [box, mark] = (typeof words === 'string' && /^\[([ xX])\]\s+/.exec(words)) || []
  if (!box) return
  item.checked = mark !== ' '
  line.children[0] = (words as string).slice(box.length)
}
