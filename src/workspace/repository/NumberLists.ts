import { largeBuffer } from '../../shared/node/largeBuffer.ts'
import type { KeptWords } from './WordIndex.ts'

const blockBits = 20
/** Also the longest that a list can become. */
const blockSize = 2 ** blockBits

/**
 * Many growing lists of 32-bit numbers in few blocks of memory. An index of words has a hundred
 * thousand lists, most of them short: an array for each would cost several times its content.
 */
export class NumberLists {
  #blocks = [newBlock()]
  /** Where unused memory begins, counted through all blocks. */
  #used = 0
  /** Of each list: where it begins, how many numbers it has and for how many is room. */
  #starts = new Int32Array(256)
  #lengths = new Int32Array(256)
  #rooms = new Int32Array(256)
  /** Where lists were that outgrew their room, by the size of that room. */
  #free = new Map<number, number[]>()

  constructor(kept?: KeptWords) {
    if (!kept) return
    this.#used = kept.used
    this.#free = new Map(kept.free)
    const [, , starts, lengths, rooms, ...blocks] = kept.numbers
    this.#starts = starts!
    this.#lengths = lengths!
    this.#rooms = rooms!
    this.#blocks = blocks
  }

  get places() {
    return { used: this.#used, free: [...this.#free] }
  }

  get numbers() {
    return [this.#starts, this.#lengths, this.#rooms, ...this.#blocks]
  }

  /** The numbers of a list. Valid until the next change. */
  get(list: number) {
    return this.#part(this.#starts[list] ?? 0, this.#lengths[list] ?? 0)
  }

  add(list: number, value: number) {
    if (list >= this.#starts.length) {
      this.#starts = enlarged(this.#starts, list + 1)
      this.#lengths = enlarged(this.#lengths, list + 1)
      this.#rooms = enlarged(this.#rooms, list + 1)
    }
    if (this.#lengths[list] === this.#rooms[list]) this.#giveRoom(list)
    const end = this.#starts[list]! + this.#lengths[list]!
    this.#blocks[end >>> blockBits]![end & (blockSize - 1)] = value
    this.#lengths[list]! += 1
  }

  /** Leaves in all lists only the numbers that are wanted. */
  filter(isWanted: (value: number) => boolean) {
    for (let list = 0; list < this.#lengths.length; list++) {
      const block = this.#blocks[this.#starts[list]! >>> blockBits]!
      const start = this.#starts[list]! & (blockSize - 1)
      const end = start + this.#lengths[list]!
      let place = start
      for (let index = start; index < end; index++)
        if (isWanted(block[index]!)) block[place++] = block[index]!
      this.#lengths[list] = place - start
    }
  }

  #part(start: number, length: number) {
    const offset = start & (blockSize - 1)
    return this.#blocks[start >>> blockBits]!.subarray(offset, offset + length)
  }

  #giveRoom(list: number) {
    const room = this.#rooms[list]!
    const largerRoom = room * 2 || 1
    const start = this.#free.get(largerRoom)?.pop() ?? this.#take(largerRoom)
    if (room) {
      this.#part(start, room).set(this.get(list))
      this.#release(room, this.#starts[list]!)
    }
    this.#starts[list] = start
    this.#rooms[list] = largerRoom
  }

  #release(room: number, start: number) {
    const free = this.#free.get(room)
    if (free) free.push(start)
    else this.#free.set(room, [start])
  }

  #take(room: number) {
    if ((this.#used % blockSize) + room > blockSize) this.#used = this.#blocks.length * blockSize
    const start = this.#used
    if (start === this.#blocks.length * blockSize) this.#blocks.push(newBlock())
    this.#used += room
    return start
  }
}

function newBlock() {
  return new Int32Array(largeBuffer(4 * blockSize).buffer)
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
