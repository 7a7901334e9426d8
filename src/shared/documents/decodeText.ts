/**
 * A text file's words, in the encoding that its first bytes name. A character that was cut in two at the
 * end is left out.
 */
export function decodeText(bytes: Uint8Array) {
  return new TextDecoder(textEncodingOf(bytes)).decode(bytes, { stream: true })
}

/** Whether a file that could be a text is something else. Its beginning tells. */
export function isBinary(bytes: Uint8Array) {
  if (textEncodingOf(bytes) !== 'utf-8') return false
  const sample = bytes.subarray(0, 8192)
  const controls = sample.filter((byte) => byte < 9 || (byte >= 14 && byte <= 31))
  return sample.includes(0) || controls.length > sample.length * 0.02
}

/** Without a mark at its beginning, a text is written in UTF-8. */
export function textEncodingOf([first, second]: Uint8Array) {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
  return 'utf-8'
}
