import type { LongWork } from '../../../shared/node/LongWork.ts'

const word = /[\p{L}\p{N}_]+/gu

interface Text {
  key: string
  number: number
  /** In lower case. */
  text: string
}

/**
 * Tells which of thousands of texts hold a phrase, also as a part of a word. Instead of all texts it
 * looks through their different words, of which there are far fewer.
 */
export class TextMatches {
  #texts = new Map<string, Text>()
  /** By the number of a text; a changed text gets a new one. */
  #byNumber: (Text | undefined)[] = []
  /** All words, each on its line, and where the lines begin. */
  #words = '\n'
  #starts: number[] = []
  #lineOf = new Map<string, number>()
  /** By the line of a word: the numbers of the texts that have it. */
  #holders: number[][] = []
  /** What was looked for since the last change. */
  #found = new Map<string, readonly number[]>()

  /** Knows the text under this id, as it has this key. */
  has(id: string, key: string) {
    return this.#texts.get(id)?.key === key
  }

  async set(id: string, key: string, given: string, work: LongWork) {
    this.delete(id)
    const text = given.toLowerCase()
    const number = this.#byNumber.length
    this.#texts.set(id, { key, number, text })
    this.#byNumber.push(this.#texts.get(id))
    for (const found of new Set(text.match(word))) {
      if (work.isPauseDue) await work.pause()
      this.#holders[this.#lineFor(found)]!.push(number)
    }
  }

  delete(id: string) {
    const known = this.#texts.get(id)
    this.#found.clear()
    if (!known) return
    this.#texts.delete(id)
    this.#byNumber[known.number] = undefined
  }

  /** Forgets all texts but these. */
  keepOnly(ids: ReadonlySet<string>) {
    for (const id of this.#texts.keys()) if (!ids.has(id)) this.delete(id)
  }

  /** More than half of what is kept is of texts that have changed. */
  get isWorn() {
    return this.#byNumber.length > 2 * this.#texts.size + 1000
  }

  numberOf(id: string) {
    return this.#texts.get(id)?.number
  }

  get count() {
    return this.#byNumber.length
  }

  /** The numbers of the texts that hold the phrase, which is in lower case. */
  find(phrase: string) {
    const known = this.#found.get(phrase)
    if (known) return known
    const parts = phrase.match(word) ?? []
    const longest = parts.reduce((best, part) => (part.length > best.length ? part : best), '')
    const isWord = longest === phrase
    const candidates = longest ? this.#holdersOf(longest) : this.#byNumber.keys()
    const found: number[] = []
    for (const number of candidates) {
      const text = this.#byNumber[number]
      if (text && (isWord || text.text.includes(phrase))) found.push(number)
    }
    this.#found.set(phrase, found)
    return found
  }

  /** The texts with a word that holds this one. */
  #holdersOf(part: string) {
    const numbers = new Set<number>()
    let place = this.#words.indexOf(part)
    while (place >= 0) {
      const line = this.#lineAt(place)
      for (const number of this.#holders[line]!) numbers.add(number)
      place = this.#words.indexOf(part, this.#starts[line + 1] ?? this.#words.length)
    }
    return numbers
  }

  #lineAt(place: number) {
    let [low, high] = [0, this.#starts.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >>> 1
      if (this.#starts[middle]! <= place) low = middle
      else high = middle - 1
    }
    return low
  }

  #lineFor(found: string) {
    const known = this.#lineOf.get(found)
    if (known !== undefined) return known
    const line = this.#starts.length
    this.#lineOf.set(found, line)
    this.#starts.push(this.#words.length)
    this.#words += `${found}\n`
    this.#holders.push([])
    return line
  }
}
