/**
 * Many growing lists of 32-bit numbers in one block of memory. An index of words has a hundred
 * thousand lists, most of them short: an array for each would cost several times its content.
 */
export class NumberLists {
  /** The numbers of all lists. Replaced when it grows: don't keep it across an `add`. */
  pool = new Int32Array(1024)
  #used = 0
  /** Of each list: where it begins in the pool, how many numbers it has and for how many is room. */
  #starts = new Uint32Array(256)
  #lengths = new Uint32Array(256)
  #rooms = new Uint32Array(256)
  /** Where lists were that outgrew their room, by the size of that room. */
  #free = new Map<number, number[]>()

  start(list: number) {
    return this.#starts[list] ?? 0
  }

  end(list: number) {
    return this.start(list) + this.lengthOf(list)
  }

  lengthOf(list: number) {
    return this.#lengths[list] ?? 0
  }

  add(list: number, value: number) {
    if (list >= this.#starts.length) {
      this.#starts = enlarged(this.#starts, list + 1)
      this.#lengths = enlarged(this.#lengths, list + 1)
      this.#rooms = enlarged(this.#rooms, list + 1)
    }
    if (this.#lengths[list] === this.#rooms[list]) this.#giveRoom(list)
    this.pool[this.end(list)] = value
    this.#lengths[list]! += 1
  }

  /** The last number of the list takes the place of the removed one. */
  removeAt(list: number, position: number) {
    this.#lengths[list]! -= 1
    this.pool[position] = this.pool[this.end(list)]!
  }

  #giveRoom(list: number) {
    const room = this.#rooms[list]!
    const largerRoom = room * 2 || 1
    const start = this.#free.get(largerRoom)?.pop() ?? this.#take(largerRoom)
    this.pool.copyWithin(start, this.start(list), this.end(list))
    if (room) this.#release(room, this.start(list))
    this.#starts[list] = start
    this.#rooms[list] = largerRoom
  }

  #release(room: number, start: number) {
    const free = this.#free.get(room)
    if (free) free.push(start)
    else this.#free.set(room, [start])
  }

  #take(room: number) {
    const start = this.#used
    this.#used += room
    if (this.#used > this.pool.length) this.pool = enlarged(this.pool, this.#used)
    return start
  }
}

/** A copy with room for at least so many numbers, and some more so that it seldom has to grow. */
export function enlarged<T extends Int32Array | Uint32Array | Float32Array | Uint8Array>(
  numbers: T,
  needed: number,
) {
  const length = Math.max(needed, numbers.length * 2)
  const copy = new (numbers.constructor as new (length: number) => T)(length)
  copy.set(numbers)
  return copy
}
