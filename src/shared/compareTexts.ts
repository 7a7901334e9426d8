/** For sorting by character codes, which gives the same order on every computer. */
export function compareTexts(a: string, b: string) {
  return a < b ? -1 : Number(a > b)
}
