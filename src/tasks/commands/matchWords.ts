import { normalizeMatchText } from '../identityKeys.ts'

/** Words that tell nothing about what is meant. */
const fillers = new Set('a an and for my of the to'.split(' '))

export function significantWords(text: string, ignored: ReadonlySet<string> = fillers) {
  const words = normalizeMatchText(text).split(' ')
  return new Set(words.filter((word) => word.length >= 2 && !ignored.has(word)))
}

/** How many of the wanted words occur, from 0 to 70; less than any match of whole texts. */
export function scoreWords(wanted: ReadonlySet<string>, found: ReadonlySet<string>) {
  const shared = [...wanted].filter((word) => found.has(word)).length
  return wanted.size ? Math.round((shared / wanted.size) * 70) : 0
}

/** A list of titles to choose from, for a question to the user. */
export function quoteTitles(titles: string[]) {
  return titles
    .slice(0, 5)
    .map((title) => `“${title}”`)
    .join(', ')
}
