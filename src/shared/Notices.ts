/** The listeners of one object, each kind of notice with its own. */
export class Notices<Listeners> {
  #listeners = new Map<keyof Listeners, Set<(...values: never[]) => void>>()

  on<K extends keyof Listeners>(notice: K, listener: Listeners[K]): () => void {
    // Wrapped, so that a listener given twice is called twice and each removed alone.
    const call = (...values: never[]) => (listener as (...values: never[]) => void)(...values)
    const listeners = this.#listeners.get(notice) ?? new Set()
    this.#listeners.set(notice, listeners.add(call))
    return () => listeners.delete(call)
  }

  emit<K extends keyof Listeners>(
    notice: K,
    ...values: Listeners[K] extends (...values: infer V) => void ? V : never
  ) {
    for (const listener of [...(this.#listeners.get(notice) ?? [])])
      listener(...(values as unknown as never[]))
  }
}
