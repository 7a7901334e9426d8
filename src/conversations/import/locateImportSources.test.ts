/*
 * Checks over a table of environments which folder each import source gets, with root and metadata
 * path joined into one string so that a case can state both.
 */
import { expect, test } from 'vitest'
import { locateImportSources } from './locateImportSources.ts'

// The first case shows that a path is trimmed and goes before CODEX_HOME, the second that a blank
// one counts as unset.
test.each([
  {
    environment: { TAV_CODEX_IMPORT_ROOT: ' /codex ', CODEX_HOME: '/other' },
    expected: { codex: '/codex' },
  },
  {
    environment: { TAV_CODEX_IMPORT_ROOT: ' ', CODEX_HOME: '/other' },
    expected: { codex: '/other' },
  },
  {
    environment: {
      TAV_CLAUDE_CODE_PROJECTS_ROOT: '/projects',
      TAV_CLAUDE_CODE_METADATA_PATH: '/names.json',
    },
    expected: { 'claude-code': '/projects with /names.json' },
  },
])(
  'the environment says where the sources are: $environment',
  async ({ environment, expected }) => {
    // Set in every case, so that no test searches the real disk for this folder.
    const home = { TAV_CLAUDE_DESKTOP_SESSIONS_ROOT: '/sessions' }
    const sources = await locateImportSources({ ...home, ...environment })
    const roots = Object.fromEntries(
      sources.map(({ sourceId, root, metadataPath }) => [
        sourceId,
        metadataPath ? `${root} with ${metadataPath}` : root,
      ]),
    )
    expect(roots).toMatchObject({
      ...expected,
      'claude-desktop': '/sessions',
      'tav-export': null,
      'chatgpt-export': null,
    })
  },
)
