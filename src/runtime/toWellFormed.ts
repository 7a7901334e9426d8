/**
 * The value with no half character in any of its texts. A text that was cut by length may end in
 * one, and a provider refuses the whole request for it.
 */
export function toWellFormed<T>(value: T): T {
  return repair(value) as T
}

function repair(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed()
  if (Array.isArray(value)) return value.map(repair)
  if (!isPlainObject(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, repair(entry)]))
}

/** A date, say, has no members to look into and stays as it is. */
function isPlainObject(value: unknown): value is object {
  return (
    typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
  )
}
