import { open } from 'node:fs/promises'

/** The first bytes of a file, however long it is. */
export async function readStart(path: string, maximumBytes: number) {
  const file = await open(path)
  try {
    const bytes = Buffer.alloc(Math.min(maximumBytes, (await file.stat()).size))
    const { bytesRead } = await file.read(bytes, 0, bytes.length, 0)
    return bytes.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}
