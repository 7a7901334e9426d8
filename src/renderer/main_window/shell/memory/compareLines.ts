interface ComparedLine {
  /** Whether the line stands in both texts or only in one. */
  side: 'both' | 'before' | 'after'
  text: string
}

/** More pairs than this would hold up the window; such texts are then shown one after the other. */
const mostPairs = 4_000_000

/** Two texts as one list of lines, with as many of them shared as possible. */
export function compareLines(before: string, after: string): ComparedLine[] {
  const a = before.split(/\r?\n/)
  const b = after.split(/\r?\n/)
  let start = 0
  while (start < Math.min(a.length, b.length) && a[start] === b[start]) start += 1
  let end = 0
  const most = Math.min(a.length, b.length) - start
  while (end < most && a.at(-1 - end) === b.at(-1 - end)) end += 1
  const shared = (text: string): ComparedLine => ({ side: 'both', text })
  return [
    ...a.slice(0, start).map(shared),
    ...compareMiddle(a.slice(start, a.length - end), b.slice(start, b.length - end)),
    ...a.slice(a.length - end).map(shared),
  ]
}

function compareMiddle(a: string[], b: string[]): ComparedLine[] {
  const width = b.length + 1
  // How many lines the rests of both texts share, from each pair of lines on.
  const shared = new Uint32Array(a.length * b.length > mostPairs ? 0 : (a.length + 1) * width)
  if (shared.length > 0) {
    for (let i = a.length - 1; i >= 0; i--) {
      for (let j = b.length - 1; j >= 0; j--) {
        const at = i * width + j
        shared[at] =
          a[i] === b[j]
            ? shared[at + width + 1]! + 1
            : Math.max(shared[at + width]!, shared[at + 1]!)
      }
    }
  }
  const lines: ComparedLine[] = []
  let i = 0
  let j = 0
  while (i < a.length || j < b.length) {
    const at = i * width + j
    if (shared.length > 0 && i < a.length && a[i] === b[j]) {
      lines.push({ side: 'both', text: a[i]! })
      i += 1
      j += 1
    } else if (
      i < a.length &&
      (j === b.length || (shared[at + width] ?? 0) >= (shared[at + 1] ?? 0))
    )
      lines.push({ side: 'before', text: a[i++]! })
    else lines.push({ side: 'after', text: b[j++]! })
  }
  return lines
}
