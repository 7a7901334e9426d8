import { open } from 'node:fs/promises'
import { asMap } from '../shared/asMap.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { readLines } from '../shared/node/readLines.ts'
import { parseJson } from '../shared/parseJson.ts'

/** The records of a file; null for a line that is too long or no JSON. Empty lines are none. */
export async function* readJsonLines(
  path: string,
  maximumBytes: number,
  maximumLineBytes = 8 * 1024 * 1024,
) {
  const file = await open(path)
  try {
    const stats = await file.stat()
    if (!stats.isFile() || stats.size > maximumBytes) {
      throw new ProductError('validation-failed', 'This conversation file is too large to import.')
    }
    for await (const line of readLines(file, stats.size, maximumLineBytes)) {
      const text = line && String(line).trim()
      if (text === '') continue
      const value = text === null ? undefined : parseJson(text)
      yield value === undefined ? null : (asMap(value) ?? {})
    }
  } finally {
    await file.close()
  }
}
