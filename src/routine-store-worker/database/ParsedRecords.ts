const maximumRecords = 2000

/**
 * Remembers what texts have been parsed to, by their digests: notices look at the same thousand runs
 * with every change, and checking a run takes a hundred times as long as comparing its digest.
 * Nobody may change what comes from here.
 */
export class ParsedRecords<Value> {
  #values = new Map<string, Value>()

  get(digest: string, parse: () => Value) {
    const known = this.#values.get(digest)
    // Taken out and put back, so that the record used last is the last to go.
    this.#values.delete(digest)
    const value = known ?? parse()
    this.#values.set(digest, value)
    const [oldest] = this.#values.keys()
    if (oldest !== undefined && this.#values.size > maximumRecords) this.#values.delete(oldest)
    return value
  }
}
