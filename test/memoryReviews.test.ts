/*
 * Runs the weekly and monthly memory reviews end to end against a scripted model, and checks what
 * reaches the notes, the decisions and the change history. Each test registers its replies with
 * agents.when before it starts a routine through the request function of an opened workspace.
 * Starting a review yields an occurrence id, which is polled until the run has ended; the receipt
 * of the review's own step is then picked out for the assertions. Replies write into arrays and
 * promises of the test, so that the number and order of model calls can be checked afterwards.
 */
import { execFileSync } from 'node:child_process'
import { beforeAll, expect, test, vi } from 'vitest'
import type { MemoryReviewId } from '../src/routines/memory/reviews/MemoryReviewer.ts'
import { diagnostics } from '../src/shared/diagnostics/DiagnosticsFacade.ts'
import { startAgents } from './agents/startAgents.ts'
import {
  asksForReview,
  judgeDocuments,
  readDocuments,
  setFields,
} from './support/judgeDocuments.ts'
import { makeHome } from './support/makeHome.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'
import { startWorkspaceShell } from './support/startWorkspaceShell.ts'

// The build runs synchronously and once for all tests here; execFileSync throws on a failing exit
// code, so no test goes on after a broken build.
beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/** Numbered notes link one of themselves: a missing page would be made, and reviewed as well. */
const note = (name: string, status = 'open') =>
  `---\nid: ${name.toLowerCase()}\nstatus: ${status} # since May\n---\n\n# ${name}\n\nSee [[${name.startsWith('Note') ? 'Note-1' : 'Hub'}]].\n`

/**
 * The index starts at 0, so one is added: Note-1 to Note-12, with the ids note-1 to note-12 in
 * their front matter.
 */
const names = Array.from({ length: 12 }, (_, index) => `Note-${index + 1}`)
/** Two batches. */
const twelveNotes = Object.fromEntries(names.map((name) => [`Notes/${name}.md`, note(name)]))
const routineId: MemoryReviewId = 'memory-reconcile-weekly'

/**
 * Derived from the helper, so it follows its signature. In this module it hides the global Request
 * of fetch.
 */
type Request = Awaited<ReturnType<typeof openCheckedWorkspace>>['request']

/**
 * Waits for the very occurrence it has started, so an earlier run of the same routine in that
 * workspace cannot be taken for it.
 */
async function review(request: Request, id: MemoryReviewId = routineId) {
  const { occurrenceId } = await request('routines.runNow', { routineId: id })
  return untilEnded(request, occurrenceId, id)
}

/**
 * Looks only at completedAt, not at how the run ended, so callers have to check state or outcome
 * themselves. The id serves twice: a review's step carries the same id as its routine.
 */
async function untilEnded(request: Request, occurrenceId: string, id = routineId) {
  const run = await vi.waitFor(
    async () => {
      const run = await request('routines.occurrence', { occurrenceId })
      if (run?.completedAt) return run
      // Throwing is what makes waitFor try again; on a timeout the last error surfaces, and with
      // it the last state of the run.
      throw new Error(`It has not ended: ${JSON.stringify(run)}`)
    },
    { interval: 200 },
  )
  return { ...run, step: run.stepReceipts.find(({ stepId }) => stepId === id)! }
}

// Three notes take three ways. Harbor gets a plain operation, which is applied; Quay is unresolved
// and becomes a decision; Hub first gets an answer with a made-up revision and a usable one only
// when the prompt speaks of a previous submission. That gives 3 judgments, 1 change and 1
// decision.
test('the weekly review changes what is sure, and asks the user about the rest', async () => {
  const agents = await startAgents()
  agents.when(asksForReview, ({ prompt }) =>
    judgeDocuments(prompt, (document) => {
      const operations = [setFields(document, { status: 'signed' })]
      if (document.id === 'harbor') return { operations }
      const supportingDocumentIds = ['harbor']
      const recommendation = 'The contract is filed.'
      if (document.id === 'quay')
        return { judgment: 'unresolved', recommendation, operations, supportingDocumentIds }
      // It has to be asked for once more.
      if (!prompt.includes('previous submission')) return { targetRevision: 'a'.repeat(64) }
    }),
  )
  const { request, read, services } = await openCheckedWorkspace(
    {
      'Notes/Hub.md': '# Hub\n\n[[Harbor]] [[Quay]]\n',
      'Notes/Harbor.md': note('Harbor'),
      'Notes/Quay.md': note('Quay'),
    },
    { agents },
  )
  const { step, ...run } = await review(request)
  // An open decision does not keep the run from completing; it only shows in attention.
  expect(run).toMatchObject({ state: 'completed', attention: 'decision' })
  expect(step).toMatchObject({
    outcome: 'completed',
    summary: '3 bounded judgments completed; 1 reversible changes applied; 1 require a decision.',
    verification: { status: 'verified' },
  })
  // Comparing the whole text proves that nothing but the value was replaced: the comment "# since
  // May" behind it has to survive the edit.
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor', 'signed'))
  expect(await read('Notes/Quay.md')).toBe(note('Quay'))

  // What the same review has changed in the evidence must not stand in the way.
  const { items } = await request('routines.decisions.prepare', {})
  expect(items).toMatchObject([{ title: 'Quay', ready: true }])

  // The run applied exactly one change, so the first mutation is the one to Harbor.
  await services.memory.undo(step.mutations![0]!.undoToken!)
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))
  // What the user has taken back stays so, unless they choose it now.
  expect((await review(request)).step.mutations).toEqual([])
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))
  // The scripted model proposes "signed" for Harbor in the second run too. It now arrives as a
  // decision instead of a mutation, and other decisions may stand beside it.
  const after = await request('routines.decisions.prepare', {})
  expect(after.items).toContainEqual(expect.objectContaining({ title: 'Harbor', ready: true }))
})

// Twelve notes make a batch of ten and one of two. The first is answered and saved, the second
// hangs until the application quits, and the retry may ask only for those two.
test('after a restart in the middle, the weekly review asks only for what is missing', async () => {
  const agents = await startAgents()
  // One list of document ids for each model call. It spans both sessions, because the same agents
  // serve both shells.
  const asked: string[][] = []
  // The spy still calls the real emit, and it is set before the workspace opens so that the
  // checkpoint cannot slip past it.
  const emitted = vi.spyOn(diagnostics, 'emit')
  agents.when(asksForReview, async ({ prompt }) => {
    asked.push(readDocuments(prompt).map(({ id }) => id))
    // The second batch gets no answer before the application quits.
    if (asked.length === 2) await new Promise(() => {})
    return judgeDocuments(prompt, (document) => ({
      operations: document.id === 'note-1' ? [setFields(document, { status: 'signed' })] : [],
    }))
  })
  const home = await makeHome()
  const first = await openCheckedWorkspace(twelveNotes, { home, agents })
  const { occurrenceId } = await first.request('routines.runNow', { routineId })
  // Both conditions are needed: two calls show that the second batch is under way, and the count
  // of 10 shows that the first is saved. Quitting before that could lose the ten judgments, and
  // the retry would ask for them again.
  await vi.waitFor(() => {
    expect(asked).toHaveLength(2)
    expect(emitted).toHaveBeenCalledWith('routine.checkpoint-saved', { count: 10 })
  })
  await first.quit()

  const second = await startWorkspaceShell(home, agents)
  // A refused request counts as "not yet", so the retry is repeated until the new shell accepts
  // it.
  const retry = await vi.waitFor(
    () => second.request('routines.retry', { occurrenceId, stepId: routineId }),
    { interval: 500 },
  )
  const { step } = await untilEnded(second.request, retry.occurrenceId)
  // The 12 is made up of ten judgments from the checkpoint and two new ones.
  expect(step).toMatchObject({ outcome: 'completed', counts: { judgments: 12 } })
  // Everything after the second call belongs to the restart: it must be a single call with the
  // same ids in the same order as the interrupted one.
  const [saved, interrupted, ...later] = asked
  expect(saved).toHaveLength(10)
  expect(later).toEqual([interrupted])

  expect(await first.read('Notes/Note-1.md')).toBe(note('Note-1', 'signed'))
  // The change to Note-1 rests on a judgment from before the restart, yet it is listed under the
  // occurrence of the retry and can be undone from there.
  const change = await vi.waitFor(async () => {
    const query = { occurrenceId: retry.occurrenceId, stream: 'changes' } as const
    const { items } = await second.request('routines.history.inspect', query)
    expect(items).toMatchObject([{ title: 'Updated Notes/Note-1.md' }])
    return items[0]!
  })
  await second.request('routines.history.undo', { token: change.undo! })
  expect(await first.read('Notes/Note-1.md')).toBe(note('Note-1'))
})

test('the batches of a weekly review share what they have read in the mail', async () => {
  const message = {
    at: 'today-1 16:20',
    from: 'ben@harbor.example',
    subject: 'Signed',
    text: 'Yes.',
  }
  const address = 'anna.berg@birkholm.example'
  const agents = await startAgents({ mail: [{ service: 'gmail', address, messages: [message] }] })
  // Set in the same synchronous step that finds it empty, so even if two batches run at once, one
  // searches and the other waits for its result.
  let searched: Promise<unknown> | undefined
  const shared: unknown[] = []
  agents.when(asksForReview, async (model) => {
    if (searched) {
      await searched
      shared.push(await model.use('connector_evidence'))
    } else {
      searched = model.use('mcp__claude_ai_Gmail__search_threads', { query: 'Signed' })
      await searched
    }
    return judgeDocuments(model.prompt, () => undefined)
  })
  const { request } = await openCheckedWorkspace(twelveNotes, { agents })
  await request('connectors.catalog', { refresh: true })
  const { step } = await review(request)
  // Two batches, but one read: looking into the shared evidence does not count as another. The
  // single entry in shared also proves that there was just one further model call.
  expect(step.counts).toMatchObject({ judgments: 12, connectorReads: 1 })
  expect(shared).toMatchObject([{ entries: [{ input: { query: 'Signed' } }] }])
})

// An operation that the weekly review would apply at once becomes a decision here: 0 mutations, 1
// decision, and the file stays as it was.
test('the monthly review puts nothing away by itself, and asks again once a memory has changed', async () => {
  const agents = await startAgents()
  agents.when(asksForReview, ({ prompt }) =>
    judgeDocuments(prompt, (document) => {
      if (document.structuredFields.status === 'open')
        return { operations: [setFields(document, { status: 'archived' })] }
    }),
  )
  const { request, read, write, services } = await openCheckedWorkspace(
    { 'Notes/Harbor.md': note('Harbor') },
    { agents },
  )
  const monthly = () => review(request, 'memory-review-monthly')
  // Filtering by disposition makes a decision that has been resolved as "leave-as-is" drop out of
  // the list.
  const pending = async () => {
    const { items } = await request('routines.decisions', {})
    return items.filter(({ disposition }) => disposition === 'pending')
  }
  expect((await monthly()).step.counts).toMatchObject({ mutations: 0, decisions: 1 })
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))

  const { decisionId } = (await pending())[0]!
  await request('routines.decision.resolve', { decisionId, disposition: 'leave-as-is' })
  // The note is still open, so the model proposes archiving it again; the user's answer holds as
  // long as the memory is unchanged.
  expect((await monthly()).step.counts).toMatchObject({ decisions: 0 })
  expect(await pending()).toEqual([])

  await write('Notes/Harbor.md', note('Harbor', 'closed'))
  // Rebuilt between the write and the review, so that the derived state matches the new text by
  // the time it is judged.
  await services.memory.rebuildDerivedState()
  await monthly()
  // The new decision points back to the answered one, and it has to be the only one pending.
  expect(await pending()).toMatchObject([{ supersedesDecisionId: decisionId }])
})

test('a review that makes way for others goes on where it was', async () => {
  const agents = await startAgents()
  const notes = Array.from({ length: 25 }, (_, index) => `Note-${index + 1}`)
  const { request } = await openCheckedWorkspace(
    Object.fromEntries(notes.map((name) => [`Notes/${name}.md`, note(name)])),
    { agents },
  )
  const asked: string[] = []
  let other: ReturnType<typeof review> | undefined
  // The weekly review gets a reply of its own, which records the ids; the general reply further
  // down serves the monthly one.
  agents.when('Reconcile active commitments', async (model) => {
    const { prompt } = model
    asked.push(...readDocuments(prompt).map(({ id }) => id))
    // Notes link each other by titles, which are no ids.
    for (const documentId of ['Hub', 'Pier', 'Quay'])
      await model.use('memory_read', { documentId }).catch(() => {})
    await model.use('memory_validate')
    // Only the first call starts the monthly review, and it holds back its answer until that one
    // is queued. So the weekly review is sure to be busy while another waits.
    if (!other) {
      // Kept as a promise and not awaited here: it queues behind the review that is waiting for
      // this very reply, so both would stand still.
      other = review(request, 'memory-review-monthly')
      await vi.waitFor(async () => {
        const { queued } = await request('routines.queue', {})
        // The daily tidying may wait there as well by now.
        const routineIds = queued.flatMap(({ occurrence }) => occurrence.routineIds)
        expect(routineIds).toContain('memory-review-monthly')
      })
    }
    return judgeDocuments(prompt, () => undefined)
  })
  agents.when(asksForReview, ({ prompt }) => judgeDocuments(prompt, () => undefined))
  const { step, dispatch } = await review(request)
  expect(step).toMatchObject({ outcome: 'completed', counts: { judgments: 25 } })
  // A turn above 1 shows that the review gave way and was resumed; 25 ids in asked show that no
  // note was judged twice.
  expect(dispatch!.turn).toBeGreaterThan(1)
  expect(asked).toHaveLength(25)
  // Awaited so that the monthly run does not outlive the test and a failure in it is noticed.
  await other
})
