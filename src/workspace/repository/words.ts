/** For each code unit whether it belongs to a word: 0 while unknown, 1 when it does, 2 when not. */
const kinds = new Uint8Array(65_536)

/**
 * Gives the place of every word in a lower-case text, and a digest of its letters. Words are the runs of
 * letters, digits and signs such as emoji.
 */
export function forEachWord(
  text: string,
  use: (start: number, end: number, digest: number) => void,
) {
  let start = -1
  let digest = 0
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if ((kinds[unit] || kindOf(unit)) === 1) {
      if (start < 0) start = index
      digest = Math.imul(digest ^ unit, 0x01000193)
    } else if (start >= 0) {
      use(start, index, digest)
      start = -1
      digest = 0
    }
  }
  if (start >= 0) use(start, text.length, digest)
}

export function wordsOf(text: string) {
  const lower = text.toLowerCase()
  const words: string[] = []
  forEachWord(lower, (start, end) => words.push(lower.slice(start, end)))
  return words
}

function kindOf(unit: number) {
  // Half of a pair stands for a rare letter or an emoji.
  const isOfWord = /[\p{L}\p{M}\p{N}\p{So}\ud800-\udfff]/u.test(String.fromCharCode(unit))
  kinds[unit] = isOfWord ? 1 : 2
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
