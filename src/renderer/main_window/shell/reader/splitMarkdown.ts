import { closesFence } from '../../../../shared/memory/markdownCode.ts'
import { greatestWeight, type Line, readLine } from './readLine.ts'

/** From this weight on, a piece ends where a new part of the text begins. */
const usualWeight = 3000
const longestHead = 600
/** From this weight on, a piece may also end between two items of a list. */
const longListWeight = 4500

/**
 * Parts a text into pieces that can be read and drawn by themselves, so that no text holds the
 * window for long. A list, a table or a block of code that is longer than a piece goes on in the
 * next one. What follows a piece never changes it: while a text grows at its end, all pieces but
 * the last stay as they are.
 */
export function splitMarkdown(markdown: string, from: Beginning = { start: 0 }): MarkdownPart[] {
  const parts: MarkdownPart[] = []
  let piece = new Piece(markdown, from)
  let { start } = from
  while (start < markdown.length) {
    const line = readLine(markdown, start)
    if (piece.endsBefore(line)) {
      parts.push(piece.part())
      piece = new Piece(markdown, piece.nextBeginning(line))
    }
    piece.add(line)
    start = line.end
  }
  return [...parts, piece.part()]
}

export interface MarkdownPart {
  text: string
  /** From here the text can be parted anew when it has grown. */
  beginning: Beginning
}

interface Beginning {
  start: number
  /** What stands further up and is needed here again: the head of a table, or the sign of code. */
  opening?: string
  /** How far the first lines stand in, when they lie within an item of a list. */
  indent?: number
  fence?: Fence
  tableHead?: string
}

/** What opened a block of code, perhaps within an item of a list. */
interface Fence {
  run: string
  indent: number
  isInList: boolean
}

class Piece {
  #markdown: string
  #beginning: Beginning
  #end: number
  #weight: number
  #fence: Fence | undefined
  /** The lines that open the table to which the last line belongs. */
  #tableHead: string | undefined
  #isInList = false
  #lastLine?: Line

  constructor(markdown: string, beginning: Beginning) {
    this.#markdown = markdown
    this.#beginning = beginning
    this.#end = beginning.start
    this.#weight = beginning.opening?.length ?? 0
    this.#fence = beginning.fence
    this.#tableHead = beginning.tableHead
  }

  part(): MarkdownPart {
    const { start, opening = '', indent } = this.#beginning
    const text = this.#markdown.slice(start, this.#end)
    return { text: opening + (indent ? outdent(text, indent) : text), beginning: this.#beginning }
  }

  endsBefore(line: Line) {
    const weight = this.#weight + line.weight
    if (weight > greatestWeight) return this.#end > this.#beginning.start
    if (weight < usualWeight || this.#fence || line.isIndented) return false
    return this.#isInList && this.#isListItem(line)
      ? weight > longListWeight
      : this.#lastLine?.endsBlank === true
  }

  /** How the piece begins that goes on with this line. */
  nextBeginning(line: Line): Beginning {
    const { start } = line
    if (this.#fence) {
      const { run, indent } = this.#fence
      return { start, opening: `${run}\n`, indent, fence: this.#fence }
    }
    const tableHead = this.#lastLine?.endsBlank ? undefined : this.#tableHead
    if (tableHead) return { start, opening: tableHead, tableHead }
    return this.#isInList ? { start, indent: indentOf(this.#textOf(line)) } : { start }
  }

  add(line: Line) {
    this.#weight += line.weight
    this.#end = line.end
    this.#follow(line)
    this.#lastLine = line
  }

  #follow(line: Line) {
    if (this.#fence) {
      const hasEnded = line.hasFenceSign
        ? closesFence(firstLine(this.#textOf(line)).trimStart(), this.#fence.run)
        : // Its item has.
          this.#fence.isInList && !line.isIndented
      if (!hasEnded) return
      this.#fence = undefined
      if (line.hasFenceSign) return
    }
    if (!line.isIndented) this.#isInList = this.#isListItem(line)
    if (line.hasFenceSign) this.#fence = readFence(firstLine(this.#textOf(line)), this.#isInList)
    if (this.#lastLine?.endsBlank) this.#tableHead = undefined
    else if (line.isRule && !this.#tableHead) this.#tableHead = this.#headOfTable(line)
  }

  #headOfTable(rule: Line) {
    if (!this.#lastLine) return undefined
    const names = this.#textOf(this.#lastLine)
    const head = names + this.#textOf(rule)
    // It comes again in each piece, which must have room for more.
    return names.includes('|') && head.length < longestHead ? head : undefined
  }

  #isListItem({ start, isIndented }: Line) {
    return !isIndented && listItem.test(this.#markdown.slice(start, start + 12))
  }

  #textOf({ start, end }: Line) {
    return this.#markdown.slice(start, end)
  }
}

const listItem = /^(?:[-+*]|\d{1,9}[.)])\s/

function readFence(line: string, isInList: boolean): Fence | undefined {
  const [, before = '', run] =
    /^((?:\s|[-+*]\s|\d{1,9}[.)]\s)*)(`{3,}(?!.*`)|~{3,})/.exec(line) ?? []
  if (!run || (!isInList && before.length > 3)) return undefined
  return { run, indent: before.length, isInList }
}

const firstLine = (text: string) => text.slice(0, text.indexOf('\n') + 1 || undefined)
const indentOf = (line: string) => line.length - line.trimStart().length

/** Brings lines out by so much, up to the first that stands at the edge. */
function outdent(text: string, indent: number) {
  const edge = text.search(/^\S/m)
  const inner = edge < 0 ? text : text.slice(0, edge)
  return inner.replace(new RegExp(`^[ \\t]{1,${indent}}`, 'gm'), '') + text.slice(inner.length)
}
