const groupCount = 256

/**
 * The bytes of a long list of texts, each with a key and separated by commas. One changed text costs
 * little, however long the list is: only the texts of its group are put together again.
 */
export class ListText {
  #groups = Array.from({ length: groupCount }, () => new Map<string, string>())
  /** The bytes of each group; nothing while they have yet to be made. */
  #bytes: (Buffer | undefined)[] = []
  /** Used again and again: to get so much memory anew would cost more than to fill it. */
  #whole = Buffer.alloc(0)

  set(key: string, text: string) {
    const group = groupOf(key)
    if (this.#groups[group]!.get(key) === text) return
    this.#groups[group]!.set(key, text)
    this.#bytes[group] = undefined
  }

  delete(key: string) {
    const group = groupOf(key)
    if (this.#groups[group]!.delete(key)) this.#bytes[group] = undefined
  }

  /** The whole list between two texts. Valid until the next call. */
  between(opening: string, closing: string) {
    const parts: Buffer[] = [Buffer.from(opening)]
    for (const [group, texts] of this.#groups.entries()) {
      if (!texts.size) continue
      // Sorted, so that a list of the same texts is the same list, in whatever order they came.
      this.#bytes[group] ??= Buffer.from([...texts.values()].sort().join(','))
      if (parts.length > 1) parts.push(comma)
      parts.push(this.#bytes[group])
    }
    parts.push(Buffer.from(closing))
    const length = parts.reduce((sum, part) => sum + part.length, 0)
    if (length > this.#whole.length) this.#whole = Buffer.alloc(Math.ceil(length * 1.2))
    let end = 0
    for (const part of parts) end += part.copy(this.#whole, end)
    return this.#whole.subarray(0, end)
  }
}

const comma = Buffer.from(',')

function groupOf(key: string) {
  let sum = 0
  for (let index = 0; index < key.length; index++) sum += key.charCodeAt(index)
  return sum % groupCount
}
