import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { documentsFolder } from './systemFolders.ts'

test('the documents folder is the one that the Linux desktop names', async () => {
  const settings = await mkdtemp(join(tmpdir(), 'tavrin-settings-'))
  onTestFinished(() => rm(settings, { recursive: true }))
  const find = () => documentsFolder({ XDG_CONFIG_HOME: settings }, 'linux')
  expect(find()).toBe(join(homedir(), 'Documents'))
  await writeFile(join(settings, 'user-dirs.dirs'), '# own\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n')
  expect(find()).toBe(join(homedir(), 'Dokumente'))
})
