/** Nothing that is read by itself weighs more, whatever has to be parted for it. */
export const greatestWeight = 6000

/** A line of a text with the empty ones after it, or as much of it as may be read at once. */
export interface Line {
  start: number
  end: number
  /** Its length, and more where it is full of signs: cells and links cost more than words. */
  weight: number
  isIndented: boolean
  endsBlank: boolean
  hasFenceSign: boolean
  /** It parts the head of a table from the rest, or looks like it. */
  isRule: boolean
}

const signWeight = 11
const weights = new Uint8Array(128).fill(1)
for (const sign of '|*_`[]<>#-') weights[sign.charCodeAt(0)] = signWeight

const [lineEnd, space, backtick, tilde] = ['\n', ' ', '`', '~'].map((sign) => sign.charCodeAt(0))
const ruleSigns = new Set(Array.from('|:- \t\r', (sign) => sign.charCodeAt(0)))

/** Looks at each character only once: some texts have half a million lines. */
export function readLine(text: string, start: number): Line {
  let end = start
  let weight = 0
  let lastSpace = 0
  let isEmpty = true
  let hasFenceSign = false
  let isRule = true
  let code = 0
  while (end < text.length) {
    code = text.charCodeAt(end)
    const next = weights[code] ?? 1
    if (weight + next > greatestWeight) {
      end = cutWithin(text, start, end, lastSpace)
      break
    }
    end += 1
    weight += next
    if (code === lineEnd) break
    if (code === space) lastSpace = end
    else if (code > space!) isEmpty = false
    if (code === backtick || code === tilde) hasFenceSign = true
    if (isRule && !ruleSigns.has(code)) isRule = false
  }
  let endsBlank = isEmpty
  if (code === lineEnd)
    while (text.charCodeAt(end) === lineEnd && weight < greatestWeight) {
      end += 1
      weight += 1
      endsBlank = true
    }
  const isIndented = isEmpty || text.charCodeAt(start) <= space!
  return { start, end, weight, isIndented, endsBlank, hasFenceSign, isRule: isRule && !isEmpty }
}

/** Between two words, if there are any; a character of two halves stays whole. */
function cutWithin(text: string, start: number, end: number, lastSpace: number) {
  if (lastSpace > start + (end - start) / 2) return lastSpace
  return /[\uD800-\uDBFF]/.test(text[end - 1]!) ? end - 1 : end
}
