/*
 * Checks the Linux lookup in a settings folder of the test's own, first without and then with the
 * file that names the documents folder.
 */
import { writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { documentsFolder } from './systemFolders.ts'

test('the documents folder is the one that the Linux desktop names', async () => {
  const settings = await makeTestFolder()
  const find = () => documentsFolder({ XDG_CONFIG_HOME: settings }, 'linux')
  expect(find()).toBe(join(homedir(), 'Documents'))
  // The entry stands on the second line to show that it is found below others.
  await writeFile(join(settings, 'user-dirs.dirs'), '# own\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n')
  expect(find()).toBe(join(homedir(), 'Dokumente'))
})
