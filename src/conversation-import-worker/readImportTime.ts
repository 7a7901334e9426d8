/** Taken where a source tells no time at all. */
export const unknownTime = new Date(0).toISOString()

/** An instant as our records write it; nothing for what is no time. */
export function readImportTime(value: unknown, msPerUnit = 1) {
  const time = new Date(typeof value === 'number' ? value * msPerUnit : String(value))
  const text = Number.isNaN(time.getTime()) ? '' : time.toISOString()
  // Years of five digits have a form that records refuse: one would make a whole list invalid.
  return text.length === unknownTime.length ? text : undefined
}
