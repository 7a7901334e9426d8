/** Where a text first holds the query, whatever the case of either; nothing without one. */
export function findMatch(text: string, query: string) {
  const wanted = query.toLocaleLowerCase()
  if (!wanted) return undefined
  // Some letters become longer in lower case, so a place found there is not yet one in the text.
  let lower = ''
  const places: number[] = []
  let place = 0
  for (const letter of text) {
    const lowered = letter.toLocaleLowerCase()
    lower += lowered
    for (let unit = 0; unit < lowered.length; unit++) places.push(place)
    place += letter.length
  }
  const start = lower.indexOf(wanted)
  if (start < 0) return undefined
  return { start: places[start]!, end: places[start + wanted.length] ?? text.length }
}
