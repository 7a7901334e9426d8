import { LongWork } from '../../shared/node/LongWork.ts'

/** Of scripts that put nothing between words, as Japanese, Chinese and Thai do. */
const unspacedRun =
  /(?:(?=[\p{L}\p{M}\p{N}])[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}])+/gu
const sliceLength = 65_536
/** Quickly tells that a text has none of them. */
const mayBeUnspaced =
  /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff\u2e80-\u9fff\uf900-\ufaff\ud840-\ud87f]/

/**
 * The form in which a text is put into the search: where a script marks no words, each two neighbours
 * are one, and the last of a run is another, so that any part of the run is found.
 */
export function searchableText(text: string) {
  if (!mayBeUnspaced.test(text)) return text
  return text.replace(unspacedRun, (run) => {
    const signs = [...run]
    return ` ${signs.map((sign, index) => sign + (signs[index + 1] ?? '')).join(' ')} `
  })
}

/** The same for a long text, in small steps. */
export async function searchableLongText(text: string) {
  const work = new LongWork()
  let searchable = ''
  for (let start = 0, end = 0; start < text.length; start = end) {
    if (work.isPauseDue) await work.pause()
    // Cut elsewhere, a word could be lost.
    const line = text.indexOf('\n', start + sliceLength)
    end = line < 0 ? text.length : line
    searchable += searchableText(text.slice(start, end))
  }
  return searchable
}

/** Finds the documents that have, for each word of the text, one that begins with it. */
export function matchExpression(text: string) {
  const phrases = text
    .split(/\s+/)
    .flatMap((word) => [...runsOf(word), ...word.split(unspacedRun)])
    // A sign alone, as in "research & budget", stands in no document's words.
    .filter((phrase) => /[\p{L}\p{N}\p{Co}]/u.test(phrase))
  if (phrases.length === 0) return '""'
  return phrases.map((phrase) => `"${phrase.replaceAll('"', '""')}"*`).join(' AND ')
}

function runsOf(word: string) {
  return (word.match(unspacedRun) ?? []).map((run) => {
    const signs = [...run]
    const pairs = signs.slice(1).map((sign, index) => signs[index]! + sign)
    return pairs.length ? pairs.join(' ') : run
  })
}
