/**
 * Remembers on a coarse grid, one byte for each cell of 6 pixels, where something is written, so
 * that testing a box needs no comparison with earlier boxes. take marks the cells that a box
 * touches and isFree looks for a marked one; both go through #cellsOf and so round alike. Boxes
 * are in pixels from the upper left corner of the map.
 */
export interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

/** In pixels; finer than the gaps that a text keeps. */
const cell = 6

/** Knows which parts of the map are written on already. */
export class TakenRoom {
  #columns: number
  #rows: number
  #cells: Uint8Array
  #size: { width: number; height: number }

  constructor(size: { width: number; height: number }, taken: Box[]) {
    const { width, height } = size
    this.#size = size
    // Rounded up, so that a last strip narrower than a cell is covered too.
    this.#columns = Math.ceil(width / cell)
    this.#rows = Math.ceil(height / cell)
    this.#cells = new Uint8Array(this.#columns * this.#rows)
    for (const box of taken) this.take(box)
  }

  /** With so many pixels beside, above and below it. */
  take(box: Box, beside = 0, around = 0) {
    const { first, last, top, bottom } = this.#cellsOf({
      left: box.left - beside,
      right: box.right + beside,
      top: box.top - around,
      bottom: box.bottom + around,
    })
    for (let row = top; row <= bottom; row++)
      this.#cells.fill(1, row * this.#columns + first, row * this.#columns + last + 1)
  }

  isFree(box: Box) {
    const { width, height } = this.#size
    if (box.left < 0 || box.top < 0 || box.right > width || box.bottom > height) return false
    const { first, last, top, bottom } = this.#cellsOf(box)
    for (let row = top; row <= bottom; row++)
      for (let column = first; column <= last; column++)
        if (this.#cells[row * this.#columns + column]) return false
    return true
  }

  /**
   * Cuts the range down to the grid; for a box outside it, the range comes out empty. The -1
   * matters to fill in take, which counts a negative end from the back of the array: a box ending
   * at -840 would give -140 and mark nearly the whole grid from row 0, whereas -1 gives the end 0
   * and marks nothing.
   */
  #cellsOf({ left, right, top, bottom }: Box) {
    return {
      first: Math.max(0, Math.floor(left / cell)),
      last: Math.max(-1, Math.min(this.#columns - 1, Math.floor(right / cell))),
      top: Math.max(0, Math.floor(top / cell)),
      bottom: Math.min(this.#rows - 1, Math.floor(bottom / cell)),
    }
  }
}
