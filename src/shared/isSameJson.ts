/** Whether two parsed records are stored as the same text: their fields come in the schema's order. */
export function isSameJson(a: unknown, b: unknown) {
  return JSON.stringify(a) === JSON.stringify(b)
}
