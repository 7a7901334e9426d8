/*
 * Runs the helper against small shell scripts in place of the packaged program, to settle which
 * results count as an answer and which as none.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { LocalFileOperationsHelper } from './LocalFileOperationsHelper.ts'

const digest = 'a'.repeat(64)

test.skipIf(process.platform === 'win32')('only a clear answer of the program counts', async () => {
  const folder = await makeTestFolder()
  const program = join(folder, 'program')
  const answerWith = async (script: string) => {
    await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
    return new LocalFileOperationsHelper(program)
  }
  // Answers for exactly these arguments, so the path with a space must arrive whole. For "replace"
  // the script exits with an error, which must become an uncertain outcome.
  const clear = await answerWith(`[ "$1 $2" = "fingerprint /a b" ] && echo ${digest}`)
  expect(await clear.fingerprint('/a b')).toBe(digest)
  await expect(clear.fingerprint('/a b', AbortSignal.abort())).rejects.toThrow()
  await expect(clear.replace('/a', '/b')).rejects.toMatchObject({ code: 'uncertain-outcome' })

  expect(await (await answerWith('echo unknown')).fingerprint('/a')).toBeUndefined()
  // 2000 bytes exceed the helper's limit of 1024.
  expect(await (await answerWith('yes | head -c 2000')).fingerprint('/a')).toBeUndefined()
  // Printing nothing still counts as success here, since only a failed run yields undefined.
  await (await answerWith('cp "$2" "$3"')).replace(program, join(folder, 'copy'))
})
