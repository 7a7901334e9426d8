/** The first of some values that is a text with something in it. */
export function firstText(...values: unknown[]) {
  return values.find((value) => typeof value === 'string' && value.trim() !== '') as
    | string
    | undefined
}
