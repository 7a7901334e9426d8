import { Parser } from 'htmlparser2'

/** Pictures, scripts, forms and embedded pages: a mail is read here, not run. */
const droppedElements = new Set([
  'button',
  'embed',
  'form',
  'head',
  'iframe',
  'img',
  'input',
  'noscript',
  'object',
  'script',
  'select',
  'style',
  'svg',
  'template',
  'textarea',
  'title',
])
const headElements = new Set(['base', 'link', 'meta', 'noscript', 'script', 'style', 'title'])
const emptyElements = new Set(['br', 'hr'])
const isHidden = /(^|;)\s*display\s*:\s*none/i
const isEmphasis = /(^|;)\s*font-(weight|style)\s*:/i
const isLink = /^\s*(https?|mailto|tel):/i

/** Converters call themselves for each level, and would fail. */
const mostLevels = 100
/** Each is written at the start of every line within, which makes much of little. */
const mostIndents = 12
const indentingElements = new Set(['blockquote', 'dl', 'ol', 'ul'])

/**
 * What is shown of a mail, as plain HTML: without what is hidden or active, and with tags only down
 * to a depth that people use. It ends where there are enough letters.
 */
export function cleanMailHtml(html: string, mostLetters = Number.POSITIVE_INFINITY) {
  const pieces: string[] = []
  /** Of each element that is open, whether its tag was kept. */
  const open: boolean[] = []
  let levels = 0
  let indents = 0
  let letters = 0
  /** How many elements are open within the one that is left out, with it. */
  let skipped = 0
  let skippedElement = ''

  const parser = new Parser({
    onopentag(name, attributes) {
      // Many mails never close their head.
      if (skippedElement === 'head' && skipped === 1 && !headElements.has(name)) skipped = 0
      if (skipped > 0) {
        skipped++
        return
      }
      const { hidden, style = '' } = attributes
      if (droppedElements.has(name) || hidden !== undefined || isHidden.test(style)) {
        skipped = 1
        skippedElement = name
        return
      }
      const indent = Number(indentingElements.has(name))
      const isKept =
        letters < mostLetters &&
        levels < mostLevels &&
        indents + indent <= mostIndents &&
        /^[a-z][a-z0-9]*$/.test(name)
      open.push(isKept)
      if (!isKept) return
      levels++
      indents += indent
      pieces.push(`<${name}${keptAttribute(name, attributes)}>`)
    },
    ontext(text) {
      if (skipped > 0 || letters >= mostLetters) return
      pieces.push(escapeHtml(text))
      letters += text.replace(/\s+/g, '').length
    },
    onclosetag(name) {
      if (skipped > 0) {
        skipped--
        return
      }
      // An element that was given up as the head has no tag to close.
      if (name === 'head' || !open.pop()) return
      levels--
      if (indentingElements.has(name)) indents--
      if (!emptyElements.has(name)) pieces.push(`</${name}>`)
      if (name === 'td' || name === 'th') pieces.push(' ')
    },
  })
  parser.end(html)
  return pieces.join('')
}

function keptAttribute(
  name: string,
  { href = '', style = '', start = '' }: Record<string, string>,
) {
  if (name === 'a' && isLink.test(href)) return ` href="${escapeHtml(href.trim())}"`
  if (name === 'span' && isEmphasis.test(style)) return ` style="${escapeHtml(style)}"`
  return name === 'ol' && /^\d{1,6}$/.test(start) ? ` start="${start}"` : ''
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

function escapeHtml(text: string) {
  return text.replace(/[&<>"]/g, (character) => entities[character]!)
}
