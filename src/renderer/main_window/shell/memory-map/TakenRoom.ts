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

  constructor(size: { width: number; height: number }) {
    const { width, height } = size
    this.#size = size
    this.#columns = Math.ceil(width / cell)
    this.#rows = Math.ceil(height / cell)
    this.#cells = new Uint8Array(this.#columns * this.#rows)
  }

  take(box: Box) {
    for (const [start, end] of this.#lines(box)) this.#cells.fill(1, start, end)
  }

  isFree(box: Box) {
    const { width, height } = this.#size
    if (box.left < 0 || box.top < 0 || box.right > width || box.bottom > height) return false
    for (const [start, end] of this.#lines(box))
      for (let index = start; index < end; index++) if (this.#cells[index]) return false
    return true
  }

  /** The part of each row of cells that lies under a box. */
  *#lines({ left, right, top, bottom }: Box) {
    const first = Math.max(0, Math.floor(left / cell))
    const last = Math.min(this.#columns - 1, Math.floor(right / cell))
    const lowest = Math.min(this.#rows - 1, Math.floor(bottom / cell))
    for (let row = Math.max(0, Math.floor(top / cell)); row <= lowest; row++)
      if (last >= first)
        yield [row * this.#columns + first, row * this.#columns + last + 1] as const
  }
}
