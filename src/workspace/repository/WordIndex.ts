import { enlarged, NumberLists } from './NumberLists.ts'
import { Vocabulary } from './Vocabulary.ts'
import { wordsOf } from './words.ts'

interface WordHit<Field> {
  id: string
  score: number
  /** The fields in which something matched. */
  fields: Field[]
}

/** All that an index has learned as plain data, from which it can be made again. */
export interface KeptWords {
  /** By far the most of it. */
  numbers: Int32Array<ArrayBuffer>[]
  spellings: string
  used: number
  free: [room: number, starts: number[]][]
  texts: [id: string, number: number][]
  unusedNumbers: number[]
}

/** An entry has 20 bits for the number of its text. */
const highestText = 2 ** 20
const mostRemoved = 1000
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
  /** The fields that each combination of six bits stands for, since a search gives thousands. */
  #fieldsOfBits: Field[][]
  #vocabulary: Vocabulary
  /** By the number of each word. */
  #entries: NumberLists
  /** The number of each text, and by that number its id. */
  #texts: Map<string, number>
  #ids: string[] = []
  /** Numbers of texts that are gone, while entries still name them. */
  #removed = new Set<number>()
  #unusedNumbers: number[]
  /** What the word that is being looked for is worth in each text; zero between words. */
  #best = new Float32Array(0)
  /** What is known of each word of the text that is being read; zero between texts. */
  #counts = new Uint32Array(1024)
  #found = new Uint8Array(1024)
  #weights = new Float32Array(1024)

  constructor(weights: Record<Field, number>, kept?: KeptWords) {
    this.#fields = Object.entries(weights) as [Field, number][]
    this.#fieldsOfBits = Array.from({ length: 64 }, (_, bits) =>
      this.#fields.filter((_, index) => bits & (1 << index)).map(([field]) => field),
    )
    this.#vocabulary = new Vocabulary(kept)
    this.#entries = new NumberLists(kept)
    this.#texts = new Map(kept?.texts)
    for (const [id, number] of this.#texts) this.#ids[number] = id
    this.#unusedNumbers = kept?.unusedNumbers ?? []
  }

  /** Valid until the next change. */
  get content(): KeptWords {
    this.#dropRemoved()
    return {
      numbers: this.#numbers,
      spellings: this.#vocabulary.spellings,
      ...this.#entries.places,
      texts: [...this.#texts],
      unusedNumbers: this.#unusedNumbers,
    }
  }

  /** Gives the memory back at once. Whatever is asked later finds nothing. */
  clear() {
    for (const { buffer } of this.#numbers) if (buffer.resizable) buffer.resize(0)
  }

  has(id: string) {
    return this.#texts.has(id)
  }

  set(id: string, text: Record<Field, string>) {
    this.delete(id)
    const number = this.#unusedNumbers.pop() ?? this.#ids.length
    this.#texts.set(id, number)
    this.#ids[number] = id
    this.#weigh(text, (word, fields, weight) => {
      const level = Math.round(Math.log2(weight / smallestWeight) * levelsPerDoubling)
      this.#entries.add(word, (number << 12) | (fields << 6) | Math.min(Math.max(level, 0), 63))
    })
  }

  delete(id: string) {
    const number = this.#texts.get(id)
    if (number === undefined) return
    this.#texts.delete(id)
    this.#removed.add(number)
    // To look for each word's entry takes longer than to learn a new text.
    if (this.#removed.size >= mostRemoved) this.#dropRemoved()
  }

  /** The texts that match, best first. */
  *search(query: string): Generator<WordHit<Field>> {
    const scores = new Float32Array(this.#ids.length)
    const fields = new Uint8Array(this.#ids.length)
    for (const word of new Set(wordsOf(query))) this.#score(word, scores, fields)
    for (const text of bestFirst(scores)) {
      if (this.#removed.has(text)) continue
      const found = this.#fieldsOfBits[fields[text]!]!
      yield { id: this.#ids[text]!, score: scores[text]!, fields: found }
    }
  }

  get #numbers() {
    return [...this.#vocabulary.numbers, ...this.#entries.numbers]
  }

  /** Adds to each text's score what its best match for one word is worth. */
  #score(wanted: string, scores: Float32Array, fields: Uint8Array) {
    if (this.#best.length < scores.length) this.#best = new Float32Array(scores.length * 2)
    const best = this.#best
    let count = 0
    for (const [word, closeness] of this.#vocabulary.similarWords(wanted)) {
      const entries = this.#entries.get(word)
      // Over such numbers `for … of` takes half as long again, and this runs at each letter typed.
      for (let index = 0; index < entries.length; index++) {
        const entry = entries[index]!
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

  #dropRemoved() {
    if (!this.#removed.size) return
    // To ask the set about millions of entries takes twice as long.
    const isRemoved = new Uint8Array(this.#ids.length)
    for (const text of this.#removed) isRemoved[text] = 1
    this.#entries.filter((entry) => !isRemoved[entry >>> 12])
    this.#unusedNumbers.push(...this.#removed)
    this.#removed.clear()
  }

  /** Gives each word of a text once, with the fields that hold it, as bits, and its weight. */
  #weigh(text: Record<Field, string>, use: (word: number, fields: number, weight: number) => void) {
    const all: number[] = []
    for (const [index, [field, fieldWeight]] of this.#fields.entries()) {
      const words: number[] = []
      let length = 0
      this.#vocabulary.forEachNumber(text[field], (word) => {
        if (word >= this.#counts.length) this.#makeRoom(word + 1)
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

  #makeRoom(needed: number) {
    this.#counts = enlarged(this.#counts, needed)
    this.#found = enlarged(this.#found, needed)
    this.#weights = enlarged(this.#weights, needed)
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
