/*
 * Feeds made-up environments to `findDesktopSessionsRoot` and compares the path it reports for
 * each platform.
 */
import { expect, test } from 'vitest'
import { findDesktopSessionsRoot } from './claudeDesktopFolders.ts'

// The folders need not exist: when no candidate is a directory, the first one comes back. The
// third row shows a given data path replacing the default below home.
test.each([
  [
    { platform: 'darwin', home: '/Users/ana' },
    '/Users/ana/Library/Application Support/Claude/local-agent-mode-sessions',
  ],
  [
    { platform: 'win32', home: 'C:\\Users\\ana' },
    'C:\\Users\\ana\\AppData\\Roaming\\Claude\\local-agent-mode-sessions',
  ],
  [
    { platform: 'win32', home: 'C:\\Users\\ana', applicationDataPath: 'D:\\Data' },
    'D:\\Data\\Claude\\local-agent-mode-sessions',
  ],
  [{ platform: 'linux', home: '/home/ana' }, null],
] as const)('the local sessions of the desktop application: %o', async (environment, root) => {
  expect(await findDesktopSessionsRoot(environment)).toBe(root)
})
