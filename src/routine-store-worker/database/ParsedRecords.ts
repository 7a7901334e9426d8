/**
 * Remembers what texts have been parsed to, by their digests: notices look at the same thousand runs
 * with every change, and checking a run takes a hundred times as long as comparing its digest.
 * Nobody may change what comes from here.
 */
export class ParsedRecords<Value extends object> {
  #values = new Map<string, Value>()
  #maximum: number

  constructor(maximum: number) {
    this.#maximum = maximum
  }

  find(digest: string) {
    const known = this.#values.get(digest)
    // Taken out and put back, so that the record used last is the last to go.
    if (known) this.#keep(digest, known)
    return known
  }

  get(digest: string, parse: () => Value) {
    const known = this.find(digest)
    if (known) return known
    const value = parse()
    this.#keep(digest, value)
    const [oldest] = this.#values.keys()
    if (oldest !== undefined && this.#values.size > this.#maximum) this.#values.delete(oldest)
    return value
  }

  #keep(digest: string, value: Value) {
    this.#values.delete(digest)
    this.#values.set(digest, value)
  }
}
