/*
 * Fills the activity page from prepared answers and events, and checks what it makes of them. The
 * page is first seen empty, then with an import and a repair, which it gets from the table when it
 * is opened again. Two runs are then sent as events while it stays open, and must show up without
 * another visit.
 */
import { expect, test } from 'vitest'
import type { ImportReceipt } from '../src/shared/records/conversationImports.ts'
import type { HealthActivityEvent } from '../src/shared/records/memoryHealth.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { makeRun } from './support/conversations.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

const time = '2026-05-01T08:00:00Z'

/**
 * Gives the line awaited below: one incompatible and one failed item add up to "2 need attention",
 * and the time in undoneAt adds "undone".
 */
const receipt: ImportReceipt = {
  batchId: 'batch',
  sourceId: 'codex',
  containerId: 'garden',
  startedAt: time,
  completedAt: time,
  undoneAt: time,
  undoAvailable: false,
  items: [],
  importedCount: 12,
  updatedCount: 3,
  currentCount: 0,
  incompatibleCount: 1,
  failedCount: 1,
  cancelledCount: 0,
}

const repair: HealthActivityEvent = {
  eventId: 'repair',
  type: 'repair',
  outcome: 'completed',
  occurredAt: time,
  title: 'Link repaired',
  detail: 'Quay names the depot again.',
  runId: null,
  findingFingerprint: null,
}

test('what was done is listed as it happens, also when a part of it can not be read', async () => {
  const table = new AnswerTable()
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const open = (name: string) => page.getByRole('link', { name, exact: true }).click()
  await open('Activity')
  await page.getByText('No activity yet').waitFor()

  table.answers['runtime.conversationImports.activity'] = [receipt]
  table.answers['health.activity'] = [repair]
  // The answers were changed while the page was open. Going away and back makes it ask for them
  // again.
  await open('Memory')
  await open('Activity')
  await page
    .getByText('12 imported · 3 updated · 0 already current · 2 need attention · undone')
    .waitFor()
  await page.getByText('Link repaired').waitFor()

  const answer = [
    { type: 'user' as const, text: 'Is the quay leased?' },
    {
      type: 'policy' as const,
      decision: 'blocked',
      rule: 'No mail to strangers',
      toolCallId: 'call',
      policyVersion: 'first',
    },
    { type: 'assistant' as const, text: 'For ten years.', partial: false },
    { type: 'completed' as const, sessionId: null },
  ]
  // The same events once more, but as a run in the background.
  const background = makeRun('tidy', answer).map((event) => ({
    ...event,
    mode: 'routine' as const,
  }))
  // Both runs count as observed, yet the block is counted once and the reply is shown once,
  // although each run brings its own.
  for (const event of [...makeRun('talk', answer), ...background])
    table.send('runtime.event', { event, conversationId: null })
  const summary = page.getByRole('region', { name: 'Activity summary' })
  // The numbers and their labels may be parted by line breaks or spaces, hence the loose pattern;
  // the poll gives the events time to arrive.
  await expect
    .poll(() => summary.innerText())
    .toMatch(/2\s+Runs observed\s+0\s+Action events\s+1\s+Blocked/)
  expect(await page.getByText('For ten years.').count()).toBe(1)
  expect(await findAccessProblems(page)).toEqual([])
})
