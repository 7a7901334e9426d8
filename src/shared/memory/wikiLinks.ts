import { closesFence, inlineCode, isIndentedCode, openingFence } from './markdownCode.ts'
import { maskMarkdownCode } from './maskMarkdownCode.ts'

/** The targets of all links `[[target#section|alias]]` outside code and comments, each once. */
export function extractWikiLinks(markdown: string) {
  if (!markdown.includes('[[')) return []
  const text = maskMarkdownCode(markdown).join('')
  const targets = new Set<string>()
  // Goes from one closing bracket to the next: a text full of opening brackets must not cost a
  // search of the rest of the text for each of them.
  let start = text.indexOf('[[')
  while (start !== -1) {
    const close = text.indexOf(']', start + 2)
    if (close === -1) break
    let end = close + 1
    if (text[end] === ']') {
      const link = text.slice(start + 2, close)
      if (/^[^|#]+(?:#[^|]+)?(?:\|[\s\S]+)?$/.test(link)) targets.add(parseLink(link).target)
      // An empty alias spoils every link that could begin before it.
      else if (link.endsWith('|') && link.indexOf('|') === link.length - 1) end = close
      else end = start + 3 + link.search(/[|#]/)
    }
    start = text.indexOf('[[', end)
  }
  targets.delete('')
  return [...targets]
}

export function hasEmptyWikiLink(markdown: string) {
  return holdsEmptyLink(markdown) && holdsEmptyLink(maskMarkdownCode(markdown).join(''))
}

/** Goes from bracket to bracket, which is several times faster than to search for the whole link. */
function holdsEmptyLink(text: string) {
  const emptyLink = /\[\[\s*\]\]/y
  let at = text.indexOf('[[')
  while (at !== -1) {
    emptyLink.lastIndex = at
    if (emptyLink.test(text)) return true
    at = text.indexOf('[[', at + 1)
  }
  return false
}

/** In a table, the bar before a link's text is written `\|`, because a plain one ends the cell. */
function parseLink(link: string) {
  const end = link.search(/\\?[|#]/)
  return end === -1
    ? { target: link.trim(), rest: '' }
    : { target: link.slice(0, end).trim(), rest: link.slice(end) }
}

/** `bar`: the reader sees the target itself, and this would go before a text of its own. */
type NewTarget = (target: string, bar: string | undefined) => string

/** Gives links new targets and leaves every other character as it is, code and comments included. */
export function rewriteWikiLinks(markdown: string, newTarget: NewTarget) {
  if (!markdown.includes('[[')) return markdown
  let fence: string | undefined
  let inComment = false
  let result = ''
  for (const line of markdown.split(/(?<=\n)/)) {
    if (fence) {
      if (closesFence(line, fence)) fence = undefined
      result += line
      continue
    }
    if (!inComment) fence = openingFence(line)
    if (fence || (!inComment && isIndentedCode(line))) {
      result += line
      continue
    }
    const rewritten = rewriteLine(line, inComment, newTarget)
    inComment = rewritten.inComment
    result += rewritten.text
  }
  return result
}

function rewriteLine(line: string, startsInComment: boolean, newTarget: NewTarget) {
  let inComment = startsInComment
  let text = ''
  let at = 0
  let close = 0
  // Not every table begins its rows with a bar.
  const isRow = line.split(']]').some((part) => part.split('[[', 1)[0]!.includes('|'))
  const copyTo = (end: number) => {
    text += line.slice(at, end)
    at = end
  }
  while (at < line.length) {
    if (inComment) {
      const end = line.indexOf('-->', at)
      if (end === -1) return { text: text + line.slice(at), inComment }
      copyTo(end + 3)
      inComment = false
      continue
    }
    const offset = line.slice(at).search(/`|<!--|\[\[/)
    copyTo(offset === -1 ? line.length : at + offset)
    if (line[at] === '<') {
      inComment = true
      copyTo(at + 4)
    } else if (line[at] === '`') {
      const { runEnd, spanEnd } = inlineCode(line, at)
      copyTo(spanEnd ?? runEnd)
    } else if (line[at] === '[') {
      // Not anew for each of them: a line full of opening brackets may be megabytes long.
      if (close !== -1 && close < at + 2) close = line.indexOf(']]', at + 2)
      if (close === -1) {
        copyTo(at + 2)
        continue
      }
      const { target, rest } = parseLink(line.slice(at + 2, close))
      const bar = isRow ? '\\|' : '|'
      const replacement = newTarget(target, rest ? undefined : bar)
      if (replacement === target) copyTo(close + 2)
      else {
        text += `[[${replacement}${rest}]]`
        at = close + 2
      }
    }
  }
  return { text, inComment }
}
