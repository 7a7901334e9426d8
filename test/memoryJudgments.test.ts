import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import type { MaintenanceRequest } from '../src/routines/memory/MemoryMaintenance.ts'
import { RetryAllowance } from '../src/runtime/stages/RetryAllowance.ts'
import { startAgents } from './agents/startAgents.ts'
import {
  type Answer,
  type AskedFinding,
  asksForJudgments,
  judgeFindings,
  patch,
} from './support/judgeFindings.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/** A note whose text says that what its front matter calls active has ended. */
const endedNote = (name: string) =>
  `---\nstatus: active # since May\nphone: 0301234567\nowner: Mara\n---\n\n# ${name}\n\n## Status\n\nThis project is closed.\n\nSee [[Hub]].\n`
const stackedNote = (name: string) =>
  `---\nstatus: active\n---\n\n# ${name}\n\n## Status\n\nWaiting for Acme.\n\n## Current status\n\nSigned. See [[Hub]].\n`

const ended = { status: 'closed' }

/** Each answer is about a note of its own, which must stay as it is. */
const wrongAnswers: Record<string, (finding: AskedFinding) => Answer | Answer[]> = {
  'unknown evidence': (finding) => ({
    operations: [patch(finding, ended)],
    evidenceIds: ['e-1', 'e-99'],
  }),
  'an old revision': (finding) => ({
    operations: [patch(finding, ended, { expectedRevision: 'a'.repeat(64) })],
  }),
  'two operations': (finding) => ({
    operations: [patch(finding, ended), patch(finding, ended)],
  }),
  'left out': () => [],
  'judged twice': (finding) => [{}, { operations: [patch(finding, ended)] }],
  unsure: (finding) => ({ operations: [patch(finding, ended)], confidence: 'medium' }),
  'another field': (finding) => ({
    operations: [patch(finding, { ...ended, owner: 'Zoe' })],
  }),
  'an unknown status': (finding) => ({ operations: [patch(finding, { status: 'finished' })] }),
  'no subject': (finding) => ({
    operations: [patch(finding, ended, { documentId: 'hub' })],
  }),
  'moved away': ({ subject: { documentId, revision: expectedRevision } }) => ({
    operations: [{ type: 'move', documentId, destination: 'Archive/Gone.md', expectedRevision }],
  }),
  'a choice for another rule': ({ subject: { path, revision } }) => ({
    operations: [
      { type: 'resolve', action: 'merge-related', targetPath: path, targetRevision: revision },
    ],
  }),
  'harmless, with a change': (finding) => ({
    judgment: 'benign',
    operations: [patch(finding, ended)],
  }),
  'stacked, with an invented line': (finding) => ({
    operations: [
      patch(
        finding,
        {},
        { markdown: '## Status\n\nWaiting for Acme.\nPaid.\nSigned. See [[Hub]].' },
      ),
    ],
  }),
}

/** A request of the daily tidy that sets no limits. */
const wholePass = (changes: Partial<MaintenanceRequest> = {}): MaintenanceRequest => ({
  reuseWithinHours: 0,
  candidateLimit: 48,
  deadlineAt: Date.now() + 3_600_000,
  retries: new RetryAllowance(),
  signal: new AbortController().signal,
  yieldRequested: async () => false,
  onProgress() {},
  stages: { read: async () => null, write: async () => {} },
  ...changes,
})

test('no wrong answer of the AI changes a file, and the right ones beside them do', async () => {
  const agents = await startAgents()
  const names = Object.keys(wrongAnswers)
  const documents = Object.fromEntries(
    names.map((name) => [
      `Notes/${name}.md`,
      (name.startsWith('stacked') ? stackedNote : endedNote)(name),
    ]),
  )
  const { files, read, shell, path } = await openCheckedWorkspace(
    {
      ...documents,
      'Notes/Hub.md': '---\nid: hub\n---\n\n[[Right]]\n',
      'Notes/Right.md': endedNote('Right'),
      'Notes/Right stacked.md': stackedNote('Right stacked'),
    },
    { agents },
  )
  agents.when(asksForJudgments, ({ prompt }) => {
    const answer = judgeFindings(prompt, (finding) => {
      const name = finding.subject.path.slice('Notes/'.length, -'.md'.length)
      if (name === 'Right') return { operations: [patch(finding, ended, { markdown: 'Invented' })] }
      if (name === 'Right stacked')
        return {
          operations: [
            patch(finding, {}, { markdown: '## Current status\n\nSigned. See [[Hub]].' }),
          ],
        }
      return wrongAnswers[name]?.(finding)
    })
    return `Here it is:\n${JSON.stringify(answer)}\nI hope this helps.`
  })
  const before = await files()
  const { tidy } = shell.workspace.require('health')
  const result = await tidy.maintain(wholePass())
  const after = await files()
  for (const name of [...names, 'Hub']) {
    const file = join(path, 'vault/Notes', `${name}.md`)
    expect(after[file], name).toBe(before[file])
  }
  // Only the field changes; the text that the AI gives with it counts for nothing.
  expect(await read('Notes/Right.md')).toBe(endedNote('Right').replace('active', 'closed'))
  const stacked = await read('Notes/Right stacked.md')
  expect(stacked).toContain('## Current status\n\nSigned. See [[Hub]].\n\n## Retained context\n')
  expect(stacked).toContain('> Waiting for Acme.\n')
  expect(result).toMatchObject({ adjudicationFailed: 10, repairFailed: 0, needsReview: 3 })
})
