/*
 * Checks that `listFolder` still lists a folder when one inside it cannot be opened, marking the
 * result truncated, but fails when the requested folder itself is closed.
 */
import { chmod, chown, mkdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { listFolder } from './listFolder.ts'

test.skipIf(process.platform === 'win32')(
  'a folder is listed although one in it may not be looked into',
  async () => {
    const home = await makeTestFolder()
    const locked = join(home, 'locked')
    await mkdir(locked, { mode: 0 })
    onTestFinished(() => chmod(locked, 0o700))
    await writeFile(join(home, 'open.txt'), '')
    if (process.getuid?.() === 0) {
      // Nothing is locked for the system's administrator.
      await chown(home, 65_534, 65_534)
      // Cleanups run in reverse order, so root is regained before `locked` gets its permissions
      // back.
      process.seteuid!(65_534)
      onTestFinished(() => process.seteuid!(0))
    }
    // The limit exceeds the two entries, so only the closed folder can cause the truncation.
    const options = { recursive: true, maximumDepth: 4, limit: 10, isHidden: () => false }
    const { entries, truncated } = await listFolder(home, options)
    expect(entries.map(({ path }) => basename(path))).toEqual(['locked', 'open.txt'])
    expect(truncated).toBe(true)
    await expect(listFolder(locked, options)).rejects.toThrow('EACCES')
  },
)
