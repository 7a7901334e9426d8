/** Never ends in half of a character that takes two places, as emoji do. */
export function truncateLabel(text: string, length: number) {
  if (text.length <= length) return text
  const start = text.slice(0, length - 1).replace(/[\uD800-\uDBFF]$/, '')
  return `${start.trimEnd()}…`
}
