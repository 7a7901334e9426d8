/*
 * Checks which tools each mode of run is offered and in what order, and that the description of
 * the command tool follows the environment.
 */
import { expect, test } from 'vitest'
import { LocalToolArguments, type LocalToolName } from '../records/localTools.ts'
import type { RunMode } from '../records/runProfiles.ts'
import { buildToolList } from './buildToolList.ts'

/**
 * Every mode is handed all local tools, so one that is absent from a list was held back by
 * buildToolList.
 */
const localTools = Object.keys(LocalToolArguments) as LocalToolName[]

// A family is the part of a name before its first underscore. The families stand in the order in
// which they first appear, so a changed order fails as well; adding or removing a tool changes the
// counts.
test.each<{ mode: RunMode; families: string[]; count: number }>([
  {
    mode: 'interactive',
    families: [
      'memory',
      'library',
      'connector',
      'working',
      'obligation',
      'briefing',
      'email',
      'file',
      'command',
    ],
    count: 50,
  },
  {
    mode: 'routine',
    families: ['memory', 'library', 'connector', 'file', 'command'],
    count: 31,
  },
  { mode: 'linkedin-review', families: ['connector'], count: 4 },
  { mode: 'communication-preview', families: [], count: 0 },
])('a run of mode $mode is offered $count tools', ({ mode, families, count }) => {
  const names = buildToolList(mode, localTools).map(({ name }) => name)
  expect([...new Set(names.map((name) => name.split('_')[0]))]).toEqual(families)
  expect(names).toHaveLength(count)
  // Only a conversation has somebody to show a file to.
  expect(names.includes('file_show')).toBe(mode === 'interactive')
})

test('the model is told for which shell it writes commands', () => {
  // Local tools come last in the list, so at(-1) is the command tool.
  const describe = (environment?: Parameters<typeof buildToolList>[2]) =>
    buildToolList('routine', ['command_execute'], environment).at(-1)?.description
  expect(describe({ platform: 'windows', shell: 'powershell' })).toMatch(
    /^Run a local powershell command on windows in an authorized working folder\./,
  )
  expect(describe()).toMatch(/^Run a local system command on the current platform in/)
})
