import { mkdirSync, rmdirSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { FolderPresence } from './FolderPresence.ts'

test('a folder that was deleted and copied back between two looks is another one', async () => {
  const folder = join(await makeTestFolder(), 'vault')
  mkdirSync(folder)
  const onReturn = vi.fn(async () => {})
  const presence = new FolderPresence(folder, { onLost() {}, onReturn })
  onTestFinished(() => presence.close())
  // Its own first look was asked for earlier.
  await stat(folder)
  // At once, before another program can get the number of the deleted folder.
  rmdirSync(folder)
  mkdirSync(folder)
  await vi.waitFor(() => expect(onReturn).toHaveBeenCalledOnce())
})
