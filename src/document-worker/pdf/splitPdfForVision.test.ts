/*
 * Splits a PDF whose page tree has been made to lead back into itself and expects a refusal for
 * invalid input.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makePdf } from '../../../test/documents/makePdf.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { splitPdfForVision } from './splitPdfForVision.ts'

test('a PDF whose pages hold themselves is to blame, and not the AI that should see it', async () => {
  const folder = await makeTestFolder()
  const path = join(folder, 'scan.pdf')
  // The replacement is as long as what it replaces, so byte offsets within the file stay right.
  const endless = makePdf(['One']).toString('latin1').replace('/Kids [6 0 R]', '/Kids [2 0 R]')
  await writeFile(path, endless, 'latin1')
  const request = { path, folder, pagesPerChunk: 1, keepWhole: false }
  await expect(splitPdfForVision(request)).rejects.toMatchObject({ code: 'validation-failed' })
})
