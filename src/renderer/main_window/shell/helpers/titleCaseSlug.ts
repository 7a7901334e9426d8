/** A name for what only has an id: "client-work" reads "Client Work". */
export function titleCaseSlug(text: string) {
  return text.replace(/[-_]+/g, ' ').replace(/(^|\s)\p{L}/gu, (start) => start.toUpperCase())
}
