/*
 * Builds the folders of an imagined computer and checks which paths are proposed, and in which
 * order. Only folders are created, never a program: the candidates are guesses that somebody else
 * has to try. Platform, home and search path are passed in, so Windows and macOS can be checked on
 * any system.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { claudeCandidates } from './claudeCandidates.ts'
import { findDesktopSessionsRoot } from './claudeFolders.ts'

const program = 'claude.app/Contents/MacOS/claude'

async function makeMac() {
  const home = await makeTestFolder()
  const data = join(home, 'Library/Application Support/Claude')
  const managed = join(data, 'claude-code')
  const nvm = join(home, '.nvm/versions/node')
  // The folder 'build' makes 2.1.10 a version with a level below it, and 'cache' is no version, so
  // nothing in it may be proposed.
  const folders = ['2.1.9', '2.1.10/build', 'cache'].map((name) => join(managed, name))
  for (const folder of [...folders, join(nvm, 'v20.1.0'), join(nvm, 'v22.0.0')]) {
    await mkdir(folder, { recursive: true })
  }
  // Holds a quoted folder, an empty entry between two colons, and a folder that is also among the
  // user's usual ones. The quotes have to go, the empty entry is skipped, and the last is listed
  // once.
  const searchPath = `/tools:"/quoted"::${home}/.local/bin`
  return { home, data, managed, nvm, mac: { platform: 'darwin', home, searchPath } as const }
}

test('the newest program that comes with the desktop application is tried first', async () => {
  const { home, managed, nvm, mac } = await makeMac()
  // 2.1.10 precedes 2.1.9 because the parts are compared as numbers; as text, 9 would come first.
  expect(await claudeCandidates(null, mac)).toEqual([
    join(managed, '2.1.10', program),
    join(managed, '2.1.10/build', program),
    join(managed, '2.1.9', program),
    '/tools/claude',
    '/quoted/claude',
    join(home, '.local/bin/claude'),
    join(home, '.volta/bin/claude'),
    join(home, '.asdf/shims/claude'),
    join(home, '.nodenv/shims/claude'),
    join(home, '.local/share/mise/shims/claude'),
    join(nvm, 'v22.0.0/bin/claude'),
    join(nvm, 'v20.1.0/bin/claude'),
    join(home, 'Library/pnpm/claude'),
    '/opt/homebrew/bin/claude',
    '/usr/local/bin/claude',
  ])
})

test('a chosen program stands alone, unless a newer version replaces it', async () => {
  const { managed, nvm, mac } = await makeMac()
  expect(await claudeCandidates('/my/claude', mac)).toEqual(['/my/claude'])
  // This version was never created, as if an update had removed it. Its path still lies in a
  // version folder of the application, so the versions that exist are tried before it.
  const gone = join(managed, '2.1.8', program)
  expect(await claudeCandidates(gone, mac)).toEqual([
    join(managed, '2.1.10', program),
    join(managed, '2.1.10/build', program),
    join(managed, '2.1.9', program),
    gone,
  ])
  // Already among the nvm programs, so it isn't added a second time.
  const old = join(nvm, 'v20.1.0/bin/claude')
  expect(await claudeCandidates(old, mac)).toEqual([join(nvm, 'v22.0.0/bin/claude'), old])
  // In the same folder as a known program, but the other file name marks it as the user's own, and
  // no newer version may take its place.
  const own = join(nvm, 'v20.1.0/bin/claude-work')
  expect(await claudeCandidates(own, mac)).toEqual([own])
})

test('Windows does not tell letters from capitals', async () => {
  // Both entries name one folder, and the first spelling is kept. Without `as const` the platform
  // is a mere string, so the call states it again.
  const windows = { platform: 'win32', home: 'C:\\Users\\Ada', searchPath: 'C:\\Tools;c:\\tools' }
  expect(await claudeCandidates(null, { ...windows, platform: 'win32' })).toEqual([
    'C:\\Tools\\claude.exe',
    'C:\\Users\\Ada\\.local\\bin\\claude.exe',
  ])
})

test('the sessions of the desktop application lie in its data', async () => {
  const { data, mac } = await makeMac()
  // The folder doesn't exist here; the likeliest place is returned all the same. On Linux there is
  // no such place, hence null.
  expect(await findDesktopSessionsRoot(mac)).toBe(join(data, 'local-agent-mode-sessions'))
  expect(await findDesktopSessionsRoot({ ...mac, platform: 'linux' })).toBeNull()
  const windows = { platform: 'win32', home: 'C:\\Users\\ana', searchPath: '' } as const
  expect(await findDesktopSessionsRoot(windows)).toBe(
    'C:\\Users\\ana\\AppData\\Roaming\\Claude\\local-agent-mode-sessions',
  )
  // A given application data folder takes precedence over the one derived from the home folder.
  expect(await findDesktopSessionsRoot({ ...windows, applicationDataPath: 'D:\\Data' })).toBe(
    'D:\\Data\\Claude\\local-agent-mode-sessions',
  )
})
