import { open } from 'node:fs/promises'
import { largeBuffer } from '../largeBuffer.ts'

/** The bytes of a file of many megabytes. */
export async function readLarge(path: string) {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const bytes = largeBuffer(size)
    const { bytesRead } = await file.read(bytes, 0, size, 0)
    return bytes.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}
