import { enlarged, NumberLists } from './NumberLists.ts'
import { forEachWord, spellingDistance } from './words.ts'

export interface WordHit<Field> {
  id: string
  score: number
  /** The fields in which something matched. */
  fields: Field[]
}

/** Which part of a word may be spelled differently. */
const fuzziness = 0.15
/** An entry has 20 bits for the number of its text. */
const highestText = 2 ** 20
const smallestWeight = 2 ** -8
const levelsPerDoubling = 5
/** The weights that an entry can have, by their level. */
const weightOfLevel = Float32Array.from(
  { length: 64 },
  (_, level) => smallestWeight * 2 ** (level / levelsPerDoubling),
)

/**
 * Finds texts by their words, by the beginnings of words and by words spelled nearly alike, best
 * first and while the user types. A text has up to six fields, each with a weight.
 *
 * Each word has a list of the texts that hold it. An entry is one number: the number of the text (20
 * bits), the fields that hold the word (6 bits) and the level of its weight there (6 bits).
 */
export class WordIndex<Field extends string> {
  #fields: [field: Field, weight: number][]
  /** The number of each word, and by that number its spelling, its letters and its texts. */
  #words = new Map<string, number>()
  #spellings: string[] = []
  #letters = new Uint32Array(1024)
  #entries = new NumberLists()
  /** The number of each text, and by that number its id. */
  #texts = new Map<string, number>()
  #ids: string[] = []
  #unusedNumbers: number[] = []
  /** What the word that is being looked for is worth in each text; zero between words. */
  #best = new Float32Array(0)
  /** What is known of each word of the text that is being read; zero between texts. */
  #counts = new Uint32Array(1024)
  #found = new Uint8Array(1024)
  #weights = new Float32Array(1024)

  constructor(weights: Record<Field, number>) {
    this.#fields = Object.entries(weights) as [Field, number][]
  }

  add(id: string, text: Record<Field, string>) {
    const number = this.#unusedNumbers.pop() ?? this.#ids.length
    this.#texts.set(id, number)
    this.#ids[number] = id
    this.#weigh(text, (word, fields, weight) => {
      const level = Math.round(Math.log2(weight / smallestWeight) * levelsPerDoubling)
      this.#entries.add(word, (number << 12) | (fields << 6) | Math.min(Math.max(level, 0), 63))
    })
  }

  /** Takes the same text with which it was added. */
  remove(id: string, text: Record<Field, string>) {
    const number = this.#texts.get(id)
    if (number === undefined) return
    this.#weigh(text, (word) => {
      const { pool } = this.#entries
      const end = this.#entries.end(word)
      for (let position = this.#entries.start(word); position < end; position++) {
        if (pool[position]! >>> 12 !== number) continue
        this.#entries.removeAt(word, position)
        return
      }
    })
    this.#texts.delete(id)
    this.#unusedNumbers.push(number)
  }

  /** The texts that match, best first. */
  *search(query: string): Generator<WordHit<Field>> {
    const scores = new Float32Array(this.#ids.length)
    const fields = new Uint8Array(this.#ids.length)
    const wanted = new Set<string>()
    forEachWord(query, (word) => wanted.add(word))
    for (const word of wanted) this.#score(word, scores, fields)
    for (const text of bestFirst(scores)) {
      const found = this.#fields.filter((_, index) => fields[text]! & (1 << index))
      yield { id: this.#ids[text]!, score: scores[text]!, fields: found.map(([field]) => field) }
    }
  }

  /** Adds to each text's score what its best match for one word is worth. */
  #score(wanted: string, scores: Float32Array, fields: Uint8Array) {
    if (this.#best.length < scores.length) this.#best = new Float32Array(scores.length * 2)
    const best = this.#best
    let count = 0
    for (const [word, closeness] of this.#similarWords(wanted)) {
      const { pool } = this.#entries
      const end = this.#entries.end(word)
      for (let position = this.#entries.start(word); position < end; position++) {
        const entry = pool[position]!
        const text = entry >>> 12
        const weight = closeness * weightOfLevel[entry & 63]!
        fields[text]! |= (entry >>> 6) & 63
        if (!best[text]) count += 1
        if (weight > best[text]!) best[text] = weight
      }
    }
    // Words that few texts have say more about what the user looks for.
    const rarity = Math.log(1 + this.#texts.size / (count + 0.5))
    for (let text = 0; text < scores.length; text++) scores[text]! += rarity * best[text]!
    best.fill(0)
  }

  #similarWords(wanted: string) {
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

  /** Gives each word of a text once, with the fields that hold it, as bits, and its weight. */
  #weigh(text: Record<Field, string>, use: (word: number, fields: number, weight: number) => void) {
    const all: number[] = []
    for (const [index, [field, fieldWeight]] of this.#fields.entries()) {
      const words: number[] = []
      let length = 0
      forEachWord(text[field], (spelling) => {
        const word = this.#words.get(spelling) ?? this.#addWord(spelling)
        if (this.#counts[word]! === 0) words.push(word)
        this.#counts[word]! += 1
        length += 1
      })
      for (const word of words) {
        const count = this.#counts[word]!
        this.#counts[word] = 0
        if (!this.#found[word]) all.push(word)
        this.#found[word]! |= 1 << index
        // A word counts for more when it is repeated, and for less in a long text.
        this.#weights[word]! += (fieldWeight * count) / (count + 0.5 + length / 400)
      }
    }
    for (const word of all) {
      use(word, this.#found[word]!, this.#weights[word]!)
      this.#found[word] = 0
      this.#weights[word] = 0
    }
  }

  #addWord(spelling: string) {
    const word = this.#spellings.length
    // A part of a text keeps the whole text in memory, a copy doesn't.
    const copy = Buffer.from(spelling).toString()
    this.#words.set(copy, word)
    this.#spellings.push(copy)
    if (word >= this.#letters.length) {
      this.#letters = enlarged(this.#letters, word + 1)
      this.#counts = enlarged(this.#counts, word + 1)
      this.#found = enlarged(this.#found, word + 1)
      this.#weights = enlarged(this.#weights, word + 1)
    }
    this.#letters[word] = lettersOf(copy)
    return word
  }
}

/** The numbers of all texts with a score, the highest first. */
function bestFirst(scores: Float32Array) {
  // The bits of a positive number grow with it. Together with the text they make one number, and
  // plain numbers are sorted several times faster than by a function that compares scores.
  const bits = new Uint32Array(scores.buffer)
  const ranks = new Float64Array(scores.length)
  let count = 0
  for (let text = 0; text < scores.length; text++)
    if (bits[text]) ranks[count++] = bits[text]! * highestText + (highestText - 1 - text)
  const sorted = ranks.subarray(0, count).sort().reverse()
  return Uint32Array.from(sorted, (rank) => highestText - 1 - (rank % highestText))
}

/** One bit for each letter that the word has, whatever its place. Some letters share a bit. */
function lettersOf(word: string) {
  let letters = 0
  for (let index = 0; index < word.length; index++) letters |= 1 << (word.charCodeAt(index) & 31)
  return letters >>> 0
}

function countBits(bits: number) {
  // Adds them up in pairs, then in fours and so on: this runs for every known word.
  const pairs = bits - ((bits >>> 1) & 0x55555555)
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333)
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
}
