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

/** How many letters must be added, removed or changed; more than `limit` when it takes more. */
export function spellingDistance(a: string, b: string, limit: number) {
  let previous = Array.from({ length: b.length + 1 }, (_, index) => index)
  for (let row = 1; row <= a.length; row++) {
    const current = [row]
    let smallest = row
    for (let column = 1; column <= b.length; column++) {
      const change = a.charCodeAt(row - 1) === b.charCodeAt(column - 1) ? 0 : 1
      const distance = Math.min(
        previous[column - 1]! + change,
        previous[column]! + 1,
        current[column - 1]! + 1,
      )
      current.push(distance)
      if (distance < smallest) smallest = distance
    }
    if (smallest > limit) return smallest
    previous = current
  }
  return previous[b.length]!
}
