import type { StateBlock, StateInline } from 'markdown-it'
import { linkAddress } from './linkAddresses.ts'

/**
 * A target, then perhaps a section of it, then perhaps the words to show. None of them goes past an
 * opening bracket: a text full of those must not cost a search of its rest for each.
 */
const WikilinkPattern =
  /\[\[([^[\]|#\uFDD0]+?)(?:#([^[\]|\uFDD0]+?))?(?:(?:\\?\||\uFDD0)([^[\]]+))?\]\]/y

/** Stands for the "|" of a wikilink while the cells of a table are parted. No text holds it. */
const heldPipe = '\uFDD0'

/** Keeps a table from being parted within a wikilink. */
export function holdPipes(markdown: string) {
  if (!markdown.includes('[[') || !markdown.includes('|')) return markdown
  return markdown.replace(/(\[\[[^[\]|\\\n]+)\|(?=[^[\]|\n]+\]\])/g, `$1${heldPipe}`)
}

export function releasePipes(text: string) {
  return text.replaceAll(heldPipe, '|')
}

/** A link to a memory or a library item; written with a "!" before it, a picture. */
export function readWikilink(state: StateInline, silent: boolean) {
  const isPicture = state.src.startsWith('![[', state.pos)
  if (!isPicture && !state.src.startsWith('[[', state.pos)) return false
  WikilinkPattern.lastIndex = state.pos + Number(isPicture)
  const [wikilink, target, , words = target] = WikilinkPattern.exec(state.src) ?? []
  if (!wikilink || !target || !words) return false
  if (isPicture && !silent) {
    state.push('image', 'img', 0).content = words
  } else if (!silent) {
    state.push('link_open', 'a', 1).attrSet('href', linkAddress(target))
    state.push('text', '', 0).content = words
    state.push('link_close', 'a', -1)
  }
  state.pos = WikilinkPattern.lastIndex
  return true
}

/** The only HTML with a meaning: tables have no other way to break a line. */
export function readLineBreak(state: StateInline, silent: boolean) {
  if (state.src[state.pos] !== '<') return false
  const [tag] = /^<br\s{0,9}\/?>/i.exec(state.src.slice(state.pos, state.pos + 16)) ?? []
  if (!tag) return false
  if (!silent) state.push('hardbreak', 'br', 0)
  state.pos += tag.length
  return true
}

/** The mark of a footnote that the text holds. */
export function readFootnoteMark(state: StateInline, silent: boolean) {
  if (!state.src.startsWith('[^', state.pos)) return false
  const [mark, label] = /^\[\^([^\]\s]+)\]/.exec(state.src.slice(state.pos, state.pos + 100)) ?? []
  const { footnotes } = state.env as { footnotes?: Set<string> }
  if (!mark || !footnotes?.has(label!)) return false
  if (!silent) state.push('footnote_mark', 'sup', 0).content = label!
  state.pos += mark.length
  return true
}

const footnoteIndent = 4

/** A footnote stands where it was written; further paragraphs of it are indented. */
export function readFootnote(state: StateBlock, line: number, end: number, silent: boolean) {
  const start = state.bMarks[line]! + state.tShift[line]!
  const text = state.src.slice(start, Math.min(state.eMarks[line]!, start + 100))
  const [mark, label] = /^\[\^([^\]\s]+)\]:[ \t]*/.exec(text) ?? []
  if (!mark || state.sCount[line]! - state.blkIndent >= 4) return false
  if (silent) return true
  const [begin, shift, indent] = [state.bMarks[line]!, state.tShift[line]!, state.sCount[line]!]
  state.push('footnote_open', 'aside', 1).content = label!
  state.blkIndent += footnoteIndent
  state.bMarks[line] = start + mark.length
  state.tShift[line] = 0
  state.sCount[line] = state.blkIndent
  state.md.block.tokenize(state, line, end)
  state.blkIndent -= footnoteIndent
  state.bMarks[line] = begin
  state.tShift[line] = shift
  state.sCount[line] = indent
  state.push('footnote_close', 'aside', -1)
  return true
}
