import { readFile } from 'node:fs/promises'
import type * as z from 'zod'
import { ifPresent } from '../../errors/ifPresent.ts'

/** The record in a file. Nothing while there is no file; a damaged one fails: it is not none. */
export async function readRecordFile<Schema extends z.ZodType>(
  path: string,
  schema: Schema,
): Promise<z.output<Schema> | undefined> {
  const text = await ifPresent(readFile(path, 'utf8'))
  return text === undefined ? undefined : schema.parse(JSON.parse(text))
}
