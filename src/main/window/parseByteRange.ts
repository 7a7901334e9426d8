interface ByteRange {
  start: number
  /** The last byte, included. */
  end: number
}

/** The bytes that a `Range` header asks of a file; null for all of it. */
export function parseByteRange(
  header: string | undefined,
  size: number,
): ByteRange | 'unsatisfiable' | null {
  if (!header) return null
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? []
  if (size <= 0 || (first === '' && last === '')) return 'unsatisfiable'
  const numbers = [first, last].map(Number)
  if (!numbers.every(Number.isSafeInteger)) return 'unsatisfiable'
  const [from, to] = numbers as [number, number]
  if (first === '') {
    return to === 0 ? 'unsatisfiable' : { start: Math.max(0, size - to), end: size - 1 }
  }
  const end = last === '' ? size - 1 : Math.min(to, size - 1)
  return from < size && from <= (last === '' ? end : to) ? { start: from, end } : 'unsatisfiable'
}
