/** For each code unit whether it belongs to a word: 0 while unknown, 1 when it does, 2 when not. */
const kinds = new Uint8Array(65_536)

/** Gives every word of a text in lower case: the runs of letters, digits and signs such as emoji. */
export function forEachWord(text: string, use: (word: string) => void) {
  const lower = text.toLowerCase()
  let start = -1
  for (let index = 0; index < lower.length; index++) {
    const unit = lower.charCodeAt(index)
    if ((kinds[unit] || kindOf(unit)) === 1) {
      if (start < 0) start = index
    } else if (start >= 0) {
      use(lower.slice(start, index))
      start = -1
    }
  }
  if (start >= 0) use(lower.slice(start))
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
