/** Reads each thing once. */
export function remember<Value>(read: (id: string) => Promise<Value>) {
  // Holds promises, not values: callers that overlap share one read, and a failed read stays
  // failed.
  const known = new Map<string, Promise<Value>>()
  return (id: string) => {
    const value = known.get(id) ?? read(id)
    known.set(id, value)
    return value
  }
}
