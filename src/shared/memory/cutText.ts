/** The first characters of a text, without half of an emoji at the cut. */
export function cutText(text: string, length: number) {
  return text.length <= length ? text : text.slice(0, length).replace(/[\ud800-\udbff]$/, '')
}
