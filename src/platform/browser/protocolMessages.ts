import { largeBuffer } from '../../shared/node/largeBuffer.ts'

/**
 * The browser's binary form of its protocol's messages, which is CBOR. As JSON, a file would have to
 * be base64, and the browser would take several times as long to read a long text.
 *
 * Each map and list stands in an envelope, which tells its length first.
 */
export function encodeMessage(message: object) {
  const size = greatestSize(message)
  const bytes = size > 1e6 ? largeBuffer(size) : Buffer.allocUnsafe(size)
  return bytes.subarray(0, write(bytes, 0, message))
}

/** How long the first message of these bytes is, or how many bytes it takes to tell. */
export function messageLength(bytes: Buffer) {
  return bytes.length < envelopeHead ? envelopeHead : envelopeHead + bytes.readUInt32BE(3)
}

export function decodeMessage(bytes: Buffer): unknown {
  let at = 0
  const skip = (length: number) => {
    at += length
    return at - length
  }
  const readSize = (kind: number) => {
    if (kind < 24) return kind
    if (kind === 24) return bytes[skip(1)]!
    return kind === 25 ? bytes.readUInt16BE(skip(2)) : bytes.readUInt32BE(skip(4))
  }
  const read = (): unknown => {
    const first = bytes[skip(1)]!
    if (first === start.map) {
      const map: Record<string, unknown> = {}
      while (bytes[at] !== end) {
        const key = read() as string
        map[key] = read()
      }
      skip(1)
      return map
    }
    if (first === start.list) {
      const list: unknown[] = []
      while (bytes[at] !== end) list.push(read())
      skip(1)
      return list
    }
    if (first === start.double) return bytes.readDoubleBE(skip(8))
    if (first >= simple.false) return first === simple.null ? null : first === simple.true
    const size = readSize(first & 0x1f)
    switch (first >> 5) {
      case 0:
        return size
      case 1:
        return -1 - size
      case 2:
        return bytes.toString('utf16le', skip(size), at)
      case 3:
        return bytes.toString('utf8', skip(size), at)
      default:
        if (size === binary) {
          // As the types of the protocol have it.
          const length = readSize(bytes[skip(1)]! & 0x1f)
          return bytes.toString('base64', skip(length), at)
        }
        // The rest of an envelope's head.
        skip(5)
        return read()
    }
  }
  return read()
}

const envelopeHead = 7
const binary = 22
const start = {
  integer: 0x1a,
  negative: 0x3a,
  double: 0xfb,
  text: 0x7a,
  binary: 0xd65a,
  list: 0x9f,
  map: 0xbf,
  envelope: 0xd8185a,
}
const end = 0xff
const simple = { false: 0xf4, true: 0xf5, null: 0xf6 }

function greatestSize(value: unknown): number {
  if (typeof value === 'string') return 5 + Buffer.byteLength(value)
  if (value instanceof Uint8Array) return 6 + value.length
  if (typeof value !== 'object' || value === null) return 9
  let size = envelopeHead + 2
  for (const [key, item] of Object.entries(value)) size += greatestSize(key) + greatestSize(item)
  return size
}

/** Answers where the value ends. */
function write(bytes: Buffer, at: number, value: unknown): number {
  if (typeof value === 'string') {
    const length = bytes.write(value, at + 5)
    bytes[at] = start.text
    return bytes.writeUInt32BE(length, at + 1) + length
  }
  if (value instanceof Uint8Array) {
    bytes.writeUInt16BE(start.binary, at)
    bytes.set(value, at + 6)
    return bytes.writeUInt32BE(value.length, at + 2) + value.length
  }
  if (typeof value === 'number') {
    // Where the protocol wants an integer, it takes no double.
    if (Number.isInteger(value) && Math.abs(value) < 2 ** 31) {
      bytes[at] = value < 0 ? start.negative : start.integer
      return bytes.writeUInt32BE(value < 0 ? -1 - value : value, at + 1)
    }
    bytes[at] = start.double
    return bytes.writeDoubleBE(value, at + 1)
  }
  if (typeof value !== 'object' || value === null) {
    bytes[at] = value === null ? simple.null : value ? simple.true : simple.false
    return at + 1
  }
  const isList = Array.isArray(value)
  let next = at + envelopeHead
  bytes[next++] = isList ? start.list : start.map
  for (const [key, item] of Object.entries(value)) {
    if (item === undefined) continue
    if (!isList) next = write(bytes, next, key)
    next = write(bytes, next, item)
  }
  bytes[next++] = end
  bytes.writeUIntBE(start.envelope, at, 3)
  bytes.writeUInt32BE(next - at - envelopeHead, at + 3)
  return next
}
