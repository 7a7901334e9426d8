/** For each code unit its kind: 0 while unknown. */
const kinds = new Uint8Array(65_536)
const letter = 1
/** Of a script that puts nothing between words, as Japanese and Chinese do. */
const unspaced = 2
const other = 3

/**
 * The form in which texts are searched: without capital letters and without accents, which people leave
 * out or have not typed yet.
 */
export function foldText(text: string) {
  const lower = text.toLowerCase()
  if (!accented.test(lower)) return lower
  // Some programs store an accent as a sign of its own.
  return lower.normalize().replace(everyAccented, (letter) => {
    const known = plainLetters.get(letter)
    if (known !== undefined) return known
    const plain = letter.normalize('NFD').replace(/[\u0300-\u036f]/g, '')
    plainLetters.set(letter, plain)
    return plain
  })
}

const accented = /[\u00df-\u024f\u0370-\u03ff\u0451\u1e00-\u1fff]|[\u0300-\u036f]/
const everyAccented = new RegExp(accented, 'g')
/** Beginning with those that are no letter with an accent, but are written as if they were. */
const plainLetters = new Map(
  Object.entries({ ß: 'ss', æ: 'ae', œ: 'oe', ø: 'o', ł: 'l', đ: 'd', ı: 'i' }),
)

/**
 * Gives the place of every word in a folded text, and a digest of its letters. Words are the runs of
 * letters, digits and signs such as emoji. Where a script marks no words, each two neighbours are one,
 * and the last of a run is another: so any part of the run is found.
 */
export function forEachWord(
  text: string,
  use: (start: number, end: number, digest: number) => void,
) {
  let start = -1
  let digest = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    const kind = kinds[unit] || kindOf(unit)
    if (kind === letter) {
      if (start < 0) start = index
      digest = extendDigest(digest, unit)
      continue
    }
    if (start >= 0) {
      use(start, index, digest)
      start = -1
      digest = 0
    }
    if (kind !== unspaced) continue
    const next = index + 1 < text.length ? text.charCodeAt(index + 1) : 0
    const first = extendDigest(0, unit)
    if ((kinds[next] || kindOf(next)) === unspaced) use(index, index + 2, extendDigest(first, next))
    else use(index, index + 1, first)
  }
  if (start >= 0) use(start, text.length, digest)
}

/** The words to look for. */
export function wordsOf(text: string) {
  const folded = foldText(text)
  const words: string[] = []
  let lastEnd = 0
  forEachWord(folded, (start, end) => {
    // The last sign of an unspaced run stands in the pair before it, too.
    if (end > lastEnd) words.push(folded.slice(start, end))
    lastEnd = end
  })
  return words
}

function extendDigest(digest: number, unit: number) {
  return Math.imul(digest ^ unit, 0x01000193)
}

function kindOf(unit: number) {
  const sign = String.fromCharCode(unit)
  // Half of a pair stands for a rare letter or an emoji.
  const isOfWord = /[\p{L}\p{M}\p{N}\p{So}\ud800-\udfff]/u.test(sign)
  const isUnspaced =
    /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}]/u.test(
      sign,
    )
  kinds[unit] = isOfWord ? (isUnspaced ? unspaced : letter) : other
  return kinds[unit]
}

/**
 * How many letters must be added, removed, changed or swapped with their neighbour to make one word
 * of the other; something above `limit` when it takes more than that.
 */
export function spellingDistance(a: string, b: string, limit: number) {
  let beforeLast: number[] = []
  let last = Array.from({ length: b.length + 1 }, (_, column) => column)
  for (let row = 1; row <= a.length; row++) {
    const current = [row]
    let smallest = row
    for (let column = 1; column <= b.length; column++) {
      const isSame = a[row - 1] === b[column - 1]
      const isSwapped = a[row - 1] === b[column - 2] && a[row - 2] === b[column - 1]
      const distance = Math.min(
        last[column - 1]! + (isSame ? 0 : 1),
        last[column]! + 1,
        current[column - 1]! + 1,
        isSwapped && row > 1 && column > 1 ? beforeLast[column - 2]! + 1 : limit + 1,
      )
      current.push(distance)
      smallest = Math.min(smallest, distance)
    }
    if (smallest > limit) return smallest
    beforeLast = last
    last = current
  }
  return last[b.length]!
}
