import { closesFence, inlineCode, isIndentedCode, openingFence } from './markdownCode.ts'

/**
 * The text without code and comments, in pieces to be joined. It keeps its number of lines, so that
 * a place found in it can be shown to the user.
 */
export function maskMarkdownCode(markdown: string) {
  // Many texts have none, and this runs for every document that is read.
  if (markdown.endsWith('\n') && !mayHoldCode(markdown)) return [markdown]
  const lines = markdown.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const pieces: string[] = []
  let fence: string | undefined
  let inComment = false
  for (const lineWithReturn of lines) {
    const line = lineWithReturn.endsWith('\r') ? lineWithReturn.slice(0, -1) : lineWithReturn
    if (fence) {
      if (closesFence(line, fence)) fence = undefined
    } else {
      fence = openingFence(line)
      if (!fence && !isIndentedCode(line)) inComment = maskLine(line, inComment, pieces)
    }
    pieces.push('\n')
  }
  return pieces
}

function mayHoldCode(markdown: string) {
  return isIndentedCode(markdown) || codeMarks.some((mark) => markdown.includes(mark))
}

/** One of them stands wherever the lines below would leave something out. */
const codeMarks = ['`', '~~~', '<!--', '\n    ', '\n\t', '\r']

/** Gives whether a comment is still open at the line's end. */
function maskLine(line: string, startsInComment: boolean, pieces: string[]) {
  let inComment = startsInComment
  let at = 0
  // Each is looked for once: a long line may hold thousands of the other.
  let [comment, code] = [-1, -1]
  while (at < line.length) {
    if (inComment) {
      const end = line.indexOf('-->', at)
      if (end === -1) return true
      inComment = false
      at = end + 3
    }
    if (comment < at) comment = placeOf('<!--', line, at)
    if (code < at) code = placeOf('`', line, at)
    const special = Math.min(comment, code)
    pieces.push(line.slice(at, special))
    at = special
    if (line[at] === '<') {
      inComment = true
      at += 4
    } else if (line[at] === '`') {
      const { runEnd, spanEnd } = inlineCode(line, at)
      if (!spanEnd) pieces.push(line.slice(at, runEnd))
      at = spanEnd ?? runEnd
    }
  }
  return inComment
}

/** The line's end when it comes no more. */
function placeOf(mark: string, line: string, from: number) {
  const place = line.indexOf(mark, from)
  return place === -1 ? line.length : place
}
