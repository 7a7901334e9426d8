import type { FileHandle } from 'node:fs/promises'
import { ProductError } from '../errors/ProductError.ts'

const maximumBlockLength = 256 * 1024
const lineFeed = 0x0a

/**
 * The lines in the first `length` bytes of a file, without their line feeds. What is appended later
 * isn't read. A line above the bound is null, and never held.
 */
export async function* readLines(
  file: FileHandle,
  length: number,
  maximumLineLength: number,
): AsyncGenerator<Buffer | null> {
  let parts: Buffer[] = []
  let lineLength = 0
  const add = (part: Buffer) => {
    lineLength += part.length
    if (lineLength <= maximumLineLength) parts.push(part)
    else parts = []
  }
  const takeLine = () => {
    const line =
      lineLength > maximumLineLength ? null : parts.length === 1 ? parts[0]! : Buffer.concat(parts)
    parts = []
    lineLength = 0
    return line
  }

  // Begins small: of thousands of files, only the first line is wanted.
  let blockLength = 8 * 1024
  for (let position = 0; position < length; ) {
    blockLength = Math.min(2 * blockLength, maximumBlockLength)
    const block = Buffer.allocUnsafe(Math.min(blockLength, length - position))
    const { bytesRead } = await file.read(block, 0, block.length, position)
    if (bytesRead === 0) {
      throw new ProductError('conflict', 'The file changed while it was being read. Try again.')
    }
    position += bytesRead
    let start = 0
    for (;;) {
      const end = block.subarray(0, bytesRead).indexOf(lineFeed, start)
      if (end < 0) break
      add(block.subarray(start, end))
      yield takeLine()
      start = end + 1
    }
    if (start < bytesRead) add(block.subarray(start, bytesRead))
  }
  if (lineLength > 0) yield takeLine()
}
