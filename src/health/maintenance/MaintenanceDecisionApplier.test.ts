/*
 * Runs the applier against a real opened memory with two notes and a task. The first two tests
 * change notes and check what an undo, a failed save or a crash leaves in the files. The last two
 * replace the task controls, since tasks are changed through that port, and check what it is asked
 * and when it must not be asked at all. Every test opens its own memory, so none depends on
 * another.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeDecision } from '../../../test/support/makeDecision.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import type { ProposedOperation } from '../../shared/records/maintenanceDecisions.ts'
import type { Obligation } from '../../shared/records/tasks.ts'
import type { HealthPorts } from '../HealthPorts.ts'
import { AcceptedChanges } from './AcceptedChanges.ts'
import { MaintenanceDecisionApplier } from './MaintenanceDecisionApplier.ts'
import { MaintenanceDecisionStore } from './MaintenanceDecisionStore.ts'
import type { TaskControls } from './TaskControls.ts'

const at = '2030-05-01T08:00:00Z'
/**
 * An open task without a due date. That null is what the undo of a new due date has to bring back.
 */
const task: Obligation = {
  schemaVersion: 1,
  recordRole: 'obligation',
  obligationId: 'task',
  text: 'Send the figures',
  scope: 'personal',
  direction: 'self_assigned',
  counterparty: null,
  project: null,
  origin: 'user_added',
  state: 'open',
  closedAt: null,
  dismissedAt: null,
  committedAt: at,
  noticedAt: at,
  updatedAt: at,
  due: null,
  scheduledFor: null,
  sources: [
    {
      sourceId: 'source',
      kind: 'user-entry',
      occurredAt: at,
      quote: 'Send the figures',
      label: 'Added by you',
      fingerprint: 'c'.repeat(64),
      connectorId: null,
      providerId: null,
      providerItemId: null,
      documentId: null,
      documentRevision: null,
    },
  ],
}
/**
 * The comment behind the harbor's status shows whether an undo restores the exact text or merely
 * the value. The task is put in as JSON, which YAML reads as a mapping.
 */
const documents = {
  'Notes/Harbor.md': '---\nid: harbor\nstatus: active # since May\n---\n\n# Harbor\n',
  'Notes/Quay.md': '---\nid: quay\nstatus: active\n---\n\n# Quay\n',
  'Notes/Task.md': `---\nid: task\nrecordRole: obligation\nobligation: ${JSON.stringify(task)}\n---\n`,
}
/**
 * Texts are read and compared in this order, the harbor first.
 */
const paths = ['Notes/Harbor.md', 'Notes/Quay.md'] as const

/**
 * Builds the applier with its real store and changes, and hands out the parts that tests need to
 * reach behind it.
 */
async function openApplier() {
  const opened = await openMemory(documents)
  const { memory, root: workspace } = opened
  const { workspaceId } = memory.manifest
  const clock = new TestClock()
  const store = new MaintenanceDecisionStore({ workspace, clock, today: () => '2030-05-01' })
  const changes = new AcceptedChanges({ memory, store, notesPath: join(workspace, 'notes') })
  // Empty at first. The applier holds this same object and looks up the tasks at each call, so a
  // test can add them later.
  const ports: HealthPorts = {}
  const applier = new MaintenanceDecisionApplier({
    workspaceId,
    memory,
    store,
    changes,
    ports,
    signal: new AbortController().signal,
    reviews: { remember: async () => {} },
    announce() {},
  })
  // Stores a recommendation for one document and reads it back, so that tests work with the stored
  // form. Given operations replace the proposed ones and are built with the document's current
  // revision; without them the proposal of makeDecision stays.
  const recommend = async (id: string, operations?: (revision: string) => ProposedOperation[]) => {
    const decision = await makeDecision({ memory, workspaceId }, id)
    const proposedOperations = operations?.((await memory.read(id)).revision)
    await store.recordBatch([{ ...decision, ...(proposedOperations && { proposedOperations }) }])
    return store.get(decision.decisionId)
  }
  /** To close the harbor and the quay together. */
  const recommendBoth = async () => {
    const quay = await makeDecision({ memory, workspaceId }, 'quay')
    const harbor = await makeDecision({ memory, workspaceId }, 'harbor')
    // One decision carries the operations of both notes, so a single answer must change or restore
    // two files.
    return recommend('harbor', () => [...harbor.proposedOperations, ...quay.proposedOperations])
  }
  return { ...opened, store, changes, ports, applier, recommend, recommendBoth }
}

test('an undo leaves what was edited since, takes back the rest, and says so', async () => {
  const { applier, recommendBoth, read, write } = await openApplier()
  const { decision } = await applier.apply(await recommendBoth(), 'Both are over.')
  // Read after the change was applied, so the edit sits on top of the closed status, and that must
  // stay as well.
  const edited = `${await read('Notes/Quay.md')}Rebuilt in June.\n`
  await write('Notes/Quay.md', edited)
  // The undo succeeds in part: the harbor goes back, and the quay is named in the note. The note
  // is also added below the user's own words in the record.
  expect(await applier.undo(decision)).toMatchObject({
    decision: { disposition: 'undone', userRationale: expect.stringMatching(/^Both are over\.\n/) },
    note: 'Edited since, and left as it is: Notes/Quay.md.',
  })
  // The harbor is back to the letter, including the comment behind its status.
  expect(await Promise.all(paths.map(read))).toEqual([documents['Notes/Harbor.md'], edited])
  // The decision in hand is still the accepted one, while the stored one is now undone, so their
  // revisions differ.
  await expect(applier.undo(decision)).rejects.toThrow('This recommendation changed.')
})

test('nothing stays of a change whose answer is never saved, also after a crash', async () => {
  const { changes, recommendBoth, read, store } = await openApplier()
  const decision = await recommendBoth()
  const texts = () => Promise.all(paths.map(read))
  const before = paths.map((path) => documents[path])
  // Stands in for saving the answer. At this moment both files are changed and noted, but the
  // decision is still pending, just as after a crash.
  const endHere = async () => {
    expect((await texts()).join()).toMatch(/status: done.*status: done/s)
    // As the next opening would.
    await changes.recover()
    expect(await texts()).toEqual(before)
    // Recovery has already restored both files. The regular taking back that follows must cope
    // with that and still pass on this error.
    throw new Error('The disk is full.')
  }
  await expect(changes.make(decision, endHere)).rejects.toThrow('The disk is full.')
  // The same failure without recovery in between: now the files are restored by the regular path
  // alone.
  const fail = () => Promise.reject(new Error('The disk is full.'))
  await expect(changes.make(decision, fail)).rejects.toThrow('The disk is full.')
  expect(await texts()).toEqual(before)
  // The decision is unchanged and pending, so it can be answered again.
  expect(await store.get(decision.decisionId)).toEqual(decision)
})

test('only the tasks change a task, and take that back', async () => {
  const { applier, ports, recommend, store } = await openApplier()
  const decision = await recommend('task', (expectedRevision) => [
    { type: 'update-fields', documentId: 'task', expectedRevision, fields: { due: '2030-06-01' } },
  ])
  // No task controls are set yet. The refusal must leave the decision pending, because the same
  // one is applied below.
  await expect(applier.apply(decision)).rejects.toThrow('Task controls are unavailable.')
  const asked: unknown[] = []
  // Each call gives a revision of its own, one letter repeated 64 times, so that the calls below
  // show which one was passed on.
  const change = (revision: string) => ({ revision: revision.repeat(64) })
  ports.tasks = {
    async update(...update) {
      asked.push(update)
      return change('d')
    },
    dismiss: async () => change('e'),
    reopen: async () => change('f'),
  } satisfies TaskControls
  await applier.apply(decision)
  // The decision is read again, as accepting it has changed its revision.
  await applier.undo(await store.get(decision.decisionId))
  const due = { date: '2030-06-01', time: null, timezone: null }
  const { revision } = decision.evidenceSubjects[0]!
  // The update goes out with the revision that the recommendation was based on. The undo uses the
  // one that the update returned, and puts back the earlier null.
  expect(asked).toEqual([
    ['task', revision, { due }],
    ['task', 'd'.repeat(64), { due: null }],
  ])
})

test('a task that has changed is neither dismissed nor opened again', async () => {
  // Here the file is edited for real, so that revisions change as they would in use.
  const { applier, memory, ports, recommend, read, write } = await openApplier()
  const edit = async (line: string) => {
    await write('Notes/Task.md', `${await read('Notes/Task.md')}${line}\n`)
    await memory.rebuildDerivedState()
  }
  const recommendDismissal = () =>
    recommend('task', (expectedRevision) => [
      { type: 'trash', documentId: 'task', expectedRevision },
    ])
  // Based on the task before the edit, so applying it must fail. The next recommendation is made
  // after the edit and has the right revision.
  const outdated = await recommendDismissal()
  await edit('Edited.')
  await expect(applier.apply(outdated)).rejects.toThrow('This task changed or is no longer open.')
  const decision = await recommendDismissal()
  const reopened: string[] = []
  // A call to update would reject and fail the test.
  const unused = () => Promise.reject(new Error('Not asked for.'))
  ports.tasks = {
    update: unused,
    async dismiss(id) {
      // Dismissing changes the file, so the revision returned is a new one. The undo compares the
      // task with it.
      await edit('Dismissed.')
      return { revision: (await memory.read(id)).revision }
    },
    async reopen(id, revision) {
      reopened.push(id)
      return { revision }
    },
  }
  const { decision: accepted } = await applier.apply(decision)
  // One more edit after the dismissal makes that revision outdated.
  await edit('Edited again.')
  await expect(applier.undo(accepted)).rejects.toThrow('The task changed after it was dismissed.')
  // The refusal comes before the controls are asked, not from them.
  expect(reopened).toEqual([])
})
