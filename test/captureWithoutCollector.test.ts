/*
 * Drives one capture service through three refreshes, in a shell started with a single mail. The
 * first gets no lease, the second proposes a promise without having searched the mail, and the
 * third searches first. What changes between them are the variables places and doesRead, so the
 * order of the steps matters. The governor and the service are handed the same ConnectorReads, and
 * the same proposal fails without a read and becomes a suggestion with one.
 */
import { expect, test, vi } from 'vitest'
import { CaptureFiles } from '../src/tasks/capture/CaptureFiles.ts'
import { ConnectorReads } from '../src/tasks/capture/evidence/ConnectorReads.ts'
import { SetupEvidenceProgress } from '../src/tasks/capture/evidence/SetupEvidenceProgress.ts'
import { TaskCaptureService } from '../src/tasks/capture/TaskCaptureService.ts'
import { david } from './agents/story/people.ts'
import { startAiShell } from './support/startAiShell.ts'

const address = 'anna.berg@birkholm.example'
/**
 * Stands in the mail and as the quote of the proposal, so the failed run can't be put down to
 * words that the mail doesn't hold.
 */
const promise = 'I will send the plan.'
const search = 'mcp__claude_ai_Gmail__search_threads'

test('without a collector, runs read the sources, and only what they have really read counts', async () => {
  const { shell, services, workspacePath, agents, request } = await startAiShell({
    mail: [
      {
        service: 'gmail',
        address,
        messages: [{ at: 'today-1 10:00', to: [david], subject: 'Plan', text: promise }],
      },
    ],
    calendar: [],
  })
  await request('connectors.catalog', { refresh: true, providerId: 'anthropic' })
  const { service: tasks, suggestions, participants } = shell.workspace.require('tasks')
  const { governor } = shell.workspace.require('policy')
  const reads = new ConnectorReads()
  governor.watchReads(reads)
  // Zero refuses a lease, and each release counts one up: set to 1 after the refused refresh, it
  // reaches 3 once two runs have given their lease back.
  let places = 0
  const capture = new TaskCaptureService({
    workspaceId: shell.workspace.requireWorkspaceId(),
    workspacePath,
    tasks,
    suggestions,
    participants,
    reads,
    clock: services.desktop.clock,
    registry: services.runtime.registry,
    timezone: () => 'UTC',
    files: new CaptureFiles(workspacePath, suggestions, services.desktop.clock),
    user: async () => ({ name: 'Anna', addresses: [address] }),
    authorityKey: async () => 'own',
    localSources: [],
    setupEvidence: () => undefined,
    setupProgress: new SetupEvidenceProgress(workspacePath),
    allowedConnectorTools: async () => [search],
    acquireLease: async () => (places > 0 ? { release: () => places++ } : null),
    changed() {},
    acceptedAutomatically() {},
  })
  expect(await capture.refresh('a test')).toMatchObject({
    phase: 'blocked',
    message: 'Capture is waiting for provider capacity.',
  })

  places = 1
  let doesRead = false
  agents.when('Collect authorized mail and calendar source evidence', async (model) => {
    await model.use('ToolSearch', { query: `select:${search}` })
    if (doesRead) await model.use(search, { query: 'in:sent' })
    return { complete: true }
  })
  agents.when('Inspect authorized mail and calendar evidence', ({ prompt }) => {
    // Quotes in the prompt may be escaped, so they are unescaped before the first date is looked
    // for. Without a date, at is empty and the present time is used, since toISOString throws for
    // an invalid date.
    const [, at = ''] = /"date": ?"([^"]+)"/.exec(prompt.replaceAll('\\"', '"')) ?? []
    const sourceOccurredAt = new Date(at || Date.now()).toISOString()
    return {
      proposals: [
        {
          actionKind: 'commitment',
          text: 'Send the plan',
          scope: 'personal',
          quote: promise,
          direction: 'self_assigned',
          counterparty: null,
          project: null,
          due: null,
          committedAt: sourceOccurredAt,
          scheduledFor: null,
          sourceLabel: 'Plan',
          sourceOccurredAt,
          providerItemId: null,
          explicitAction: true,
          explicitActor: true,
          ambiguousIdentity: false,
          hypothetical: false,
          conditional: false,
          question: false,
        },
      ],
      todayParticipants: [],
    }
  })
  // The model has only looked up the search tool here, not called it.
  expect(await capture.refresh('a test')).toMatchObject({ phase: 'failed' })
  expect((await capture.activity())[0]).toMatchObject({ errorCode: 'invalid-evidence' })

  doesRead = true
  expect(await capture.refresh('a test')).toMatchObject({ phase: 'idle', message: null })
  // The proposal says explicitActor: true, but the word of the model doesn't settle it: the
  // suggestion still carries a reason to doubt the actor.
  const { items } = await suggestions.reviewAll(null, 10)
  // A search doesn't say for sure who has written it.
  expect(items.map(({ draft, reviewReasons }) => [draft.text, reviewReasons[0]])).toEqual([
    ['Send the plan', 'actor-not-explicit'],
  ])
  // Waits, because a lease may come back only after refresh has answered.
  await vi.waitFor(() => expect(places).toBe(3))
})
