/** The value as a map with text keys, when it is one: nobody vouches for what users and files say. */
export function asMap(value: unknown) {
  const isMap = typeof value === 'object' && value !== null && !Array.isArray(value)
  return isMap ? (value as Record<string, unknown>) : undefined
}
