/** What was read from the file that the user chose, kept until another one could be read. */
export class ChosenFile<Content> {
  #path: string | null
  #read: (path: string) => Promise<Content>
  #content: Content | undefined
  #firstReading: Promise<void> | null = null

  constructor(path: string | null, read: (path: string) => Promise<Content>) {
    this.#path = path
    this.#read = read
  }

  get isChosen() {
    return this.#path !== null
  }

  async select(path: string) {
    this.#content = await this.#read(path)
    this.#path = path
  }

  async refresh() {
    if (this.#path !== null) await this.select(this.#path)
  }

  /** Nothing while no file could be read. */
  async load() {
    if (!this.#content) {
      // Several questions come at once, and the file can be large.
      this.#firstReading ??= this.refresh()
      await this.#firstReading.catch(() => {})
      this.#firstReading = null
    }
    return this.#content
  }
}
