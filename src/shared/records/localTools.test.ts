/*
 * Parses tool arguments with the schemas in `LocalToolArguments`, looked up by tool name. One test
 * compares the parsed result with its filled-in defaults, the other the issues reported for a
 * command's environment.
 */
import { expect, test } from 'vitest'
import { LocalToolArguments, type LocalToolName } from './localTools.ts'

test.each<{ tool: LocalToolName; given: object; read: object }>([
  {
    tool: 'file_list',
    given: {},
    read: { path: '.', recursive: false, maximumDepth: 4, limit: 250 },
  },
  {
    tool: 'file_read',
    given: { path: ' notes.md ' },
    read: { path: 'notes.md', maximumBytes: 256_000 },
  },
  {
    tool: 'command_execute',
    given: { command: 'date' },
    read: {
      presentation: 'deliverable',
      outputPaths: [],
      command: 'date',
      cwd: '.',
      environment: {},
    },
  },
])('$tool fills what the model left out', ({ tool, given, read }) => {
  // `toEqual` compares the whole result, so a changed default fails here; the `file_read` row also
  // shows that spaces around a path are trimmed.
  expect(LocalToolArguments[tool].parse(given)).toEqual(read)
})

test('a command takes at most 50 well-named environment values', () => {
  // Gives `undefined` when parsing succeeds, since there is then no `error`.
  const problems = (names: string[]) =>
    LocalToolArguments.command_execute
      .safeParse({
        command: 'date',
        environment: Object.fromEntries(names.map((name) => [name, 'x'])),
      })
      .error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
  const names = Array.from({ length: 51 }, (_, index) => `NAME_${index}`)

  // Dropping `NAME_0` from the 51 names leaves 50, exactly the limit.
  expect(problems(names.slice(1))).toBeUndefined()
  expect(problems(names)).toEqual([
    'environment: No more than 50 environment values may be supplied',
  ])
  expect(problems(['1ST'])).toHaveLength(1)
})
