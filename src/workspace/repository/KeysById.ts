/** Which documents have an id. More than one do when a file was copied. */
export class KeysById {
  #keys = new Map<string, Set<string>>()

  get(id: string) {
    return [...(this.#keys.get(id) ?? [])]
  }

  has(id: string) {
    return this.#keys.has(id)
  }

  add(id: string, key: string) {
    const keys = this.#keys.get(id)
    if (keys) keys.add(key)
    else this.#keys.set(id, new Set([key]))
  }

  delete(id: string, key: string) {
    const keys = this.#keys.get(id)
    keys?.delete(key)
    if (keys?.size === 0) this.#keys.delete(id)
  }
}
