import { createHash } from 'node:crypto'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { LongWork } from '../../../shared/node/LongWork.ts'

/** Fails when the work that it serves no longer counts. */
export type CurrencyCheck = () => void | Promise<void>

const mostBytes = 131_072
const mostSteps = 128
const longestSlice = 8192
const mostLevels = 128
const checkHoldsMs = 100

/** Writes large evidence as JSON, and lets the window and everybody else work in between. */
export class CooperativeSerializer {
  #assertCurrent: CurrencyCheck
  #work: Pick<LongWork, 'pause'> | undefined
  #bytes = 0
  #steps = 0
  #checkedMs = Number.NEGATIVE_INFINITY

  constructor(assertCurrent: CurrencyCheck, work?: Pick<LongWork, 'pause'>) {
    this.#assertCurrent = assertCurrent
    this.#work = work
  }

  /** To be called after each small step, with the bytes that it has handled. */
  async checkpoint(bytes = 0) {
    this.#bytes += bytes
    this.#steps++
    if (this.#bytes < mostBytes && this.#steps < mostSteps) return
    this.#bytes = 0
    this.#steps = 0
    await this.#check()
    await this.#work?.pause()
    await this.#check()
  }

  /** Another process has to be asked, and thousands of small records would ask it for seconds. */
  async #check() {
    if (performance.now() - this.#checkedMs < checkHoldsMs) return
    await this.#assertCurrent()
    this.#checkedMs = performance.now()
  }

  /** The same for records that differ only in the order of their members. */
  async hash(value: unknown) {
    await this.#check()
    const digest = createHash('sha256')
    for (const chunk of canonicalJsonChunks(value, true)) {
      digest.update(chunk)
      await this.checkpoint(Buffer.byteLength(chunk))
    }
    await this.#check()
    return digest.digest('hex')
  }

  async stringify(value: unknown) {
    const chunks: string[] = []
    for (const chunk of canonicalJsonChunks(value, false)) {
      chunks.push(chunk)
      await this.checkpoint(Buffer.byteLength(chunk))
    }
    await this.#check()
    return chunks.join('')
  }
}

export function canonicalJsonChunks(value: unknown, sortKeys: boolean) {
  return chunksOf(value, { sortKeys, path: new Set(), level: 0 })
}

interface Walk {
  sortKeys: boolean
  /** What contains the value: it must not contain itself. */
  path: Set<object>
  level: number
}

function* chunksOf(value: unknown, walk: Walk): Generator<string> {
  if (walk.level > mostLevels) throw unbounded()
  if (typeof value === 'string') return yield* textChunks(value)
  if (value === undefined || value === null || ['number', 'boolean'].includes(typeof value)) {
    return yield JSON.stringify(value ?? null)
  }
  if (typeof value !== 'object' || walk.path.has(value)) throw unbounded()
  walk.path.add(value)
  const inner = { ...walk, level: walk.level + 1 }
  if (Array.isArray(value)) yield* listChunks(value, inner)
  else yield* recordChunks(value, inner)
  walk.path.delete(value)
}

function* listChunks(list: unknown[], walk: Walk) {
  yield '['
  for (let index = 0; index < list.length; index++) {
    if (index > 0) yield ','
    yield* chunksOf(storedMember(list, String(index)), walk)
  }
  yield ']'
}

function* recordChunks(record: object, walk: Walk) {
  const parent = Object.getPrototypeOf(record)
  if (parent !== null && parent !== Object.prototype) throw unbounded()
  const names = Object.keys(record)
  yield '{'
  let isFirst = true
  for (const name of walk.sortKeys ? names.sort() : names) {
    const member = storedMember(record, name)
    if (member === undefined) continue
    if (!isFirst) yield ','
    isFirst = false
    yield* chunksOf(name, walk)
    yield ':'
    yield* chunksOf(member, walk)
  }
  yield '}'
}

function storedMember(holder: object, name: string): unknown {
  const member = Object.getOwnPropertyDescriptor(holder, name)
  if (member?.get || member?.set) throw unbounded()
  return member?.value
}

function* textChunks(text: string) {
  yield '"'
  for (let start = 0; start < text.length; ) {
    const end = endOfSlice(text, start, longestSlice)
    yield JSON.stringify(text.slice(start, end)).slice(1, -1)
    start = end
  }
  yield '"'
}

/** No character is cut in two. */
export function endOfSlice(text: string, start: number, longest: number) {
  const end = Math.min(text.length, start + longest)
  const isCut = end < text.length && /[\ud800-\udbff]/.test(text[end - 1]!)
  return isCut ? end - 1 : end
}

function unbounded() {
  return new ProductError('validation-failed', 'Evidence is not bounded JSON data.')
}
