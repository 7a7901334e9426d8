import { isAscii } from 'node:buffer'

/** Cuts a program's output into lines, however it is divided on its way. */
export class LineReader {
  #maximumBytes: number
  #pieces: Buffer[] = []
  #waitingBytes = 0

  constructor(maximumBytes: number) {
    this.#maximumBytes = maximumBytes
  }

  /**
   * The lines that end in this piece. Only the new piece is searched: a long line comes in many, and
   * would otherwise be searched from its start for each of them.
   */
  *read(piece: Buffer) {
    let start = 0
    for (let end = piece.indexOf(lineFeed); end >= 0; end = piece.indexOf(lineFeed, start)) {
      yield this.#finish(piece.subarray(start, end))
      start = end + 1
    }
    this.#keep(piece.subarray(start))
  }

  #finish(lastPiece: Buffer) {
    if (this.#pieces.length === 0) return lastPiece.toString()
    const line = Buffer.concat([...this.#pieces, lastPiece])
    this.#pieces = []
    this.#waitingBytes = 0
    // The same text, read many times as fast: a long line would else hold up everything for as long
    // again as its parsing.
    return line.toString(isAscii(line) ? 'latin1' : 'utf8')
  }

  #keep(piece: Buffer) {
    if (piece.length === 0) return
    this.#pieces.push(piece)
    this.#waitingBytes += piece.length
    if (this.#waitingBytes > this.#maximumBytes) throw new RangeError('The line is too long.')
  }
}

const lineFeed = 0x0a
