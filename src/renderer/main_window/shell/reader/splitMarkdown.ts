import { closesFence } from '../../../../shared/memory/markdownCode.ts'

/** From this length on, a piece ends where a new part of the text begins. */
const usualLength = 3000
/** From this length on, a piece may also end between two items of a list. */
const longListLength = 4500
/** No piece gets longer, whatever it parts. */
const greatestLength = 6000

/**
 * Parts a text into pieces that can be read and drawn by themselves, so that no text holds the
 * window for long. A list, a table or a block of code that is longer than a piece goes on in the
 * next one. What follows a piece never changes it: while a text grows at its end, all pieces but
 * the last stay as they are.
 */
export function splitMarkdown(markdown: string) {
  if (markdown.length <= usualLength) return [markdown]
  const pieces: string[] = []
  let piece = new Piece()
  for (const line of shortLines(markdown)) {
    if (piece.endsBefore(line)) {
      pieces.push(piece.text)
      piece = piece.next(line)
    }
    piece.add(line)
  }
  return [...pieces, piece.text]
}

/** A line of code, or one that opens it, perhaps within an item of a list. */
interface Fence {
  line: string
  run: string
  indent: number
  isInList: boolean
}

class Piece {
  text = ''
  #fence?: Fence
  /** The lines that open the table to which the last line belongs. */
  #tableHead?: string
  #isInList = false
  #lastLine = ''
  /** How far the lines stand in, when the piece begins within an item of a list. */
  #indent = 0

  endsBefore(line: string) {
    const length = this.text.length + line.length
    if (length > greatestLength) return this.text !== ''
    if (length < usualLength || this.#fence || !/^\S/.test(line)) return false
    return this.#isInList && listItem.test(line)
      ? length > longListLength
      : this.#lastLine.trim() === ''
  }

  /** The piece that goes on with this line. */
  next(line: string) {
    const piece = new Piece()
    if (this.#fence) {
      piece.add(this.#fence.line.slice(this.#fence.indent))
      piece.#indent = this.#fence.indent
    } else if (this.#tableHead && line.trim()) {
      piece.add(this.#tableHead)
      piece.#tableHead = this.#tableHead
    } else if (this.#isInList) {
      piece.#indent = indentOf(line)
    }
    return piece
  }

  add(line: string) {
    if (/^\S/.test(line)) {
      this.#indent = 0
      if (this.#fence?.isInList) this.#fence = undefined
    }
    this.text += this.#indent ? line.slice(Math.min(this.#indent, indentOf(line))) : line
    this.#follow(line)
    this.#lastLine = line
  }

  #follow(line: string) {
    if (this.#fence) {
      if (closesFence(line.trimStart(), this.#fence.run)) this.#fence = undefined
      return
    }
    if (/^\S/.test(line)) this.#isInList = listItem.test(line)
    if (line.includes('```') || line.includes('~~~')) this.#fence = readFence(line, this.#isInList)
    if (!line.trim()) this.#tableHead = undefined
    else if (!this.#tableHead && /^[ |:-]*-[ |:-]*\n?$/.test(line) && this.#lastLine.includes('|'))
      this.#tableHead = this.#lastLine + line
  }
}

const listItem = /^(?:[-+*]|\d{1,9}[.)])\s/

function readFence(line: string, isInList: boolean): Fence | undefined {
  const [, before = '', run] =
    /^((?:\s|[-+*]\s|\d{1,9}[.)]\s)*)(`{3,}(?!.*`)|~{3,})/.exec(line) ?? []
  if (!run || (!isInList && before.length > 3)) return undefined
  return { line, run, indent: before.length, isInList }
}

function indentOf(line: string) {
  return line.length - line.trimStart().length
}

/** The lines of a text with their ends; one that is too long for a piece comes in parts. */
function* shortLines(markdown: string) {
  for (let start = 0; start < markdown.length; ) {
    const lineEnd = markdown.indexOf('\n', start) + 1 || markdown.length
    const end = lineEnd - start > greatestLength ? partEnd(markdown, start) : lineEnd
    yield markdown.slice(start, end)
    start = end
  }
}

function partEnd(markdown: string, start: number) {
  const end = start + greatestLength
  const space = markdown.lastIndexOf(' ', end - 1) + 1
  if (space > start + usualLength) return space
  // A character of two halves stays whole.
  return /[\uD800-\uDBFF]/.test(markdown[end - 1]!) ? end - 1 : end
}
