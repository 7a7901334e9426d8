import { enlarged } from './NumberLists.ts'
import type { KeptWords } from './WordIndex.ts'
import { foldText, forEachWord, spellingDistance } from './words.ts'

/** Which part of a word may be spelled differently. */
const fuzziness = 0.15

/** Numbers all words that texts have used, and finds those that are spelled nearly alike. */
export class Vocabulary {
  /** By the number of each word: its spelling and its letters. */
  #spellings: string[] = []
  #letters = new Int32Array(1024)
  /**
   * Finds the number of a word from its digest: pairs of a digest and the number after the word's, or
   * zeros. A `Map` would need a string of every word in every text, which takes twice as long.
   */
  #places = new Int32Array(4096)

  constructor(kept?: KeptWords) {
    if (!kept) return
    const [letters, places] = kept.numbers
    this.#spellings = kept.spellings.split(' ')
    this.#letters = letters!
    this.#places = places!
  }

  get spellings() {
    return this.#spellings.join(' ')
  }

  get numbers() {
    return [this.#letters, this.#places]
  }

  /** Gives the number of every word in a text, in the order of the text. */
  forEachNumber(text: string, use: (word: number) => void) {
    const folded = foldText(text)
    forEachWord(folded, (start, end, digest) => use(this.#numberOf(folded, start, end, digest)))
  }

  /** The words that begin with this one or are spelled nearly like it, and how close they are to it. */
  similarWords(wanted: string) {
    const similar: [word: number, closeness: number][] = []
    const letters = lettersOf(wanted)
    const tolerance = Math.round(wanted.length * fuzziness)
    for (let word = 0; word < this.#spellings.length; word++) {
      // Comparing the letters first spares nearly every comparison of spellings.
      const difference = this.#letters[word]! ^ letters
      const mayBegin = (difference & letters) === 0
      const mayBeClose = tolerance > 0 && countBits(difference) <= 2 * tolerance
      if (!mayBegin && !mayBeClose) continue
      const spelling = this.#spellings[word]!
      if (mayBegin && spelling.startsWith(wanted)) {
        const isWhole = spelling.length === wanted.length
        similar.push([word, isWhole ? 1 : 0.3 + (0.5 * wanted.length) / spelling.length])
      } else if (mayBeClose && Math.abs(spelling.length - wanted.length) <= tolerance) {
        const distance = spellingDistance(spelling, wanted, tolerance)
        if (distance <= tolerance) similar.push([word, 0.4 / distance])
      }
    }
    return similar
  }

  #numberOf(text: string, start: number, end: number, digest: number) {
    let place = placeOf(digest, this.#places)
    while (this.#places[place + 1]) {
      const word = this.#places[place + 1]! - 1
      if (this.#places[place] === digest && isPart(this.#spellings[word]!, text, start, end))
        return word
      place = (place + 2) % this.#places.length
    }
    return this.#add(text.slice(start, end), digest)
  }

  #add(spelling: string, digest: number) {
    const word = this.#spellings.length
    // A part of a text keeps the whole text in memory, a copy doesn't.
    this.#spellings.push(Buffer.from(spelling).toString())
    if (word >= this.#letters.length) this.#letters = enlarged(this.#letters, word + 1)
    this.#letters[word] = lettersOf(spelling)
    if (4 * word >= this.#places.length) this.#makePlaces()
    putDown(this.#places, digest, word + 1)
    return word
  }

  /** Half of all places stay free, so that a word is found at or near its own. */
  #makePlaces() {
    const places = new Int32Array(2 * this.#places.length)
    for (let place = 0; place < this.#places.length; place += 2)
      if (this.#places[place + 1]) putDown(places, this.#places[place]!, this.#places[place + 1]!)
    this.#places = places
  }
}

function putDown(places: Int32Array, digest: number, value: number) {
  let place = placeOf(digest, places)
  while (places[place + 1]) place = (place + 2) % places.length
  places[place] = digest
  places[place + 1] = value
}

/** The number of places is a power of two. */
function placeOf(digest: number, places: Int32Array) {
  return ((digest ^ (digest >>> 15)) << 1) & (places.length - 1)
}

function isPart(word: string, text: string, start: number, end: number) {
  if (word.length !== end - start) return false
  for (let index = 0; index < word.length; index++)
    if (word.charCodeAt(index) !== text.charCodeAt(start + index)) return false
  return true
}

/** One bit for each letter that the word has, whatever its place. Some letters share a bit. */
function lettersOf(word: string) {
  let letters = 0
  for (let index = 0; index < word.length; index++) letters |= 1 << (word.charCodeAt(index) & 31)
  return letters
}

function countBits(bits: number) {
  // Adds them up in pairs, then in fours and so on: this runs for every known word.
  const pairs = bits - ((bits >>> 1) & 0x55555555)
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333)
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
}
