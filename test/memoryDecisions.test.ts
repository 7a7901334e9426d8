/*
 * Takes recommendations about memory documents from preparation through answer to undo, and
 * compares the exact Markdown text at each stage. The first test gets its recommendations from a
 * scripted agent by way of a routine; the others record decisions themselves and then answer them
 * by request or through the applier. Each answer carries the id of a decision and often a revision
 * obtained from an earlier call, so the steps within a test depend on their order.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { asksForReview, judgeDocuments, setFields } from './support/judgeDocuments.ts'
import { makeDecision } from './support/makeDecision.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { makeNewTask } from './support/makeTasks.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'
import { startWorkspaceShell } from './support/startWorkspaceShell.ts'

// Runs synchronously and throws if the script exits with an error, so no test starts on a failed
// build.
beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/**
 * The order counts: outcomes below are compared position by position, and Quay, at index 1, is the
 * note that gets edited.
 */
const names = ['Harbor', 'Quay', 'Ferry']
/**
 * The id is the name in lower case, so Quay is found later as the target quay. The YAML comment
 * after the status has to survive each change, as the expected texts come from replacing that one
 * word.
 */
const note = (name: string) =>
  `---\nid: ${name.toLowerCase()}\nstatus: open # since May\n---\n\n# ${name}\n\nSee [[Hub]].\n`

test('what a review recommends is applied, checked again where the memory changed, and taken back', async () => {
  const agents = await startAgents()
  agents.when(asksForReview, ({ prompt }) =>
    judgeDocuments(prompt, (document) => {
      // June appears in the text only after the edit further down. The first round therefore
      // recommends signed, and a status of until June proves that the note was read again.
      const status = document.excerpt.includes('June') ? 'until June' : 'signed'
      const operations = [setFields(document, { status })]
      // Other documents, such as the hub, fall through to undefined and get no judgment.
      if (names.includes(document.title)) return { judgment: 'unresolved', operations }
    }),
  )
  const opened = await openCheckedWorkspace(
    {
      'Notes/Hub.md': `# Hub\n\n${names.map((name) => `[[${name}]]`).join(' ')}\n`,
      ...Object.fromEntries(names.map((name) => [`Notes/${name}.md`, note(name)])),
    },
    { agents },
  )
  const { request, read, write, services, shell, events } = opened
  const { workspaceId } = services.memory.manifest
  // The request returns an occurrence id before the work is done, so its state is polled below.
  const { occurrenceId } = await request('routines.runNow', {
    routineId: 'memory-reconcile-weekly',
    targetIds: [],
  })
  // Each try sends requests to the shell, so the polls run every 200 ms instead of the default 50
  // ms.
  const patience = { interval: 200 }
  const prepare = async () => (await request('routines.decisions.prepare', {})).items
  await vi.waitFor(async () => {
    const run = await request('routines.occurrence', { occurrenceId })
    expect(run).toMatchObject({ state: 'completed', attention: 'decision' })
  }, patience)
  const plan = await prepare()
  // The order of the plan is left open here. toSorted makes a copy, because names itself must keep
  // its order for the comparisons below.
  expect(plan.map(({ title }) => title).sort()).toEqual(names.toSorted())
  expect(await request('routines.overview', {})).toMatchObject({ pendingDecisionCount: 3 })

  // Written after the plan was prepared, so the recommendation for Quay now rests on an outdated
  // text. The added line has a capital O, which keeps replace('open', …) aimed at the status.
  const edited = `${note('Quay')}Open until June.\n`
  await write('Notes/Quay.md', edited)
  // Serves both apply and undo. Each call gets a new batch id, and everything but the id and
  // revision of a decision is dropped.
  const batch = (decisions: { decisionId: string; revision: string }[]) => ({
    batchId: crypto.randomUUID(),
    workspaceId,
    decisions: decisions.map(({ decisionId, revision }) => ({ decisionId, revision })),
  })
  // Puts the plan back into the order of names, so that index 1 is Quay.
  const chosen = names.map((name) => plan.find(({ title }) => title === name)!)
  const { items } = await request('routines.decisions.apply', batch(chosen))
  // One outdated recommendation does not hold up the others, and outcomes come back in the order
  // of the batch.
  expect(items.map(({ outcome }) => outcome)).toEqual(['applied', 'needs-review', 'applied'])
  expect(items[1]!.reason).toBe('Supporting memory changed. Review this recommendation again.')
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor').replace('open', 'signed'))
  expect(await read('Notes/Quay.md')).toBe(edited)
  // Three decisions give four events: one at 0 before any is done, then 1, 2 and 3. The one that
  // needs review counts as completed too.
  const progress = events.filter(({ channel }) => channel === 'routines.decisions.progress')
  expect(progress.map(({ payload }) => payload)).toMatchObject(
    [0, 1, 2, 3].map((completed) => ({ completed, total: 3 })),
  )

  await services.memory.rebuildDerivedState()
  shell.workspace.require('routines').scheduler.requestPass()
  // The recheck is recognised by its target id. Until it is queued, find yields undefined, the
  // expectation fails and the poll goes on.
  await vi.waitFor(async () => {
    const { queued } = await request('routines.queue', {})
    // The tidy may wait there, too.
    const recheck = queued.find(({ occurrence }) => occurrence.targetIds.includes('quay'))
    expect(recheck).toMatchObject({ waitingReason: 'idle' })
  }, patience)
  // It would wait for the user to leave, but they want to know now.
  const { decisionId, revision: expectedRevision } = chosen[1]!
  // The revision from the first plan still serves, although its batch was answered with
  // needs-review.
  await request('routines.decision.refresh', { decisionId, expectedRevision })
  // Harbor and Ferry are settled, so Quay is the first item that is prepared now.
  const renewed = await vi.waitFor(async () => {
    const [renewed] = await prepare()
    expect(renewed).toMatchObject({ title: 'Quay', ready: true })
    return renewed!
  }, patience)
  const again = await request('routines.decisions.apply', batch([renewed]))
  expect(await read('Notes/Quay.md')).toBe(edited.replace('open', 'until June'))

  // Harbor and Ferry come from the first batch and Quay from the second; its earlier needs-review
  // item drops out. These items bring the revisions that undo is given, not those of the plan.
  const applied = [...items, ...again.items].filter(({ undoAvailable }) => undoAvailable)
  const taken = await request('routines.decisions.undo', batch(applied))
  expect(taken.items.map(({ outcome }) => outcome)).toEqual(['undone', 'undone', 'undone'])
  const texts = await Promise.all(names.map((name) => read(`Notes/${name}.md`)))
  // Quay goes back to the text with the user's own line, not to the one from before the edit.
  expect(texts).toEqual([note('Harbor'), edited, note('Ferry')])
})

test('the user can answer and undo while the records of routines cannot be reached', async () => {
  const opened = await openCheckedWorkspace({ 'Notes/Harbor.md': note('Harbor') })
  const { request, read, shell, services } = opened
  const { memory } = services
  const { workspaceId } = memory.manifest
  const { ports } = shell.workspace.require('health')
  // Puts the decision in place directly, so neither an agent nor a routine is needed.
  await ports.decisions!.recordBatch([await makeDecision({ memory, workspaceId }, 'harbor')])
  const [decision] = (await request('routines.decisions.prepare', {})).items
  // Comes after prepare and before the answer, so that resolve and undo both have to manage
  // without this client.
  await shell.workspace.require('routines').client.dispose()

  const { decisionId, revision: expectedRevision } = decision!
  await request('routines.decision.resolve', {
    decisionId,
    expectedRevision,
    disposition: 'accepted',
  })
  // The decision that makeDecision builds here sets the status to done.
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor').replace('open', 'done'))
  await request('routines.decision.undo', { decisionId })
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))
})

test('Now.md is written anew where that is all that a recommendation asks for', async () => {
  const opened = await openCheckedWorkspace({ 'Notes/Harbor.md': note('Harbor') })
  const { request, read, write, services, shell } = opened
  const { memory } = services
  const { store } = shell.workspace.require('health').decisions
  // Serves as a template: recommend below copies it with another id, path and fingerprint.
  const decision = await makeDecision(
    { memory, workspaceId: memory.manifest.workspaceId },
    'harbor',
  )
  const { evidenceSubjects } = decision
  // Records a decision without operations and accepts it at once, so the path of its subject is
  // what tells the cases apart. The ids are single letters because the fingerprint repeats them:
  // 'a' becomes 64 times a.
  const recommend = async (decisionId: string, path: string) => {
    const subjects = [{ ...evidenceSubjects[0]!, path }]
    const asked = {
      decisionId,
      findingFingerprint: decisionId.repeat(64),
      evidenceSubjects: subjects,
    }
    await store.recordBatch([{ ...decision, ...asked, proposedOperations: [] }])
    return request('routines.decision.resolve', { decisionId, disposition: 'accepted' })
  }
  await request('health.run', {})
  const current = await read('Now.md')
  // Empties each line that starts with a dash and a space and alters the first # alone, so a
  // heading "# Title" would become "# Old Title".
  const outdated = current.replace(/^- .*$/gm, '').replace('#', '# Old')
  await write('Now.md', outdated)
  // A file of the same name in another folder is no generated page, so without operations there is
  // nothing to accept.
  await expect(recommend('a', 'Notes/Now.md')).rejects.toThrow('There is no prepared change')
  expect(await recommend('b', 'Now.md')).toMatchObject({ disposition: 'accepted' })
  expect(await read('Now.md')).not.toBe(outdated)
  // The page was renewed by b a moment ago, so c finds nothing left to do.
  expect(await recommend('c', 'Now.md')).toMatchObject({ disposition: 'resolved-elsewhere' })

  // Undoing b still works after c was answered, and brings back the outdated text exactly.
  expect(await request('routines.decision.undo', { decisionId: 'b' })).toMatchObject({
    disposition: 'undone',
  })
  expect(await read('Now.md')).toBe(outdated)
})

test('a recommendation for a task changes the task itself, and is taken back there', async () => {
  const home = await makeHome()
  const { request, services, shell } = await startWorkspaceShell(home)
  await request('workspace.create', { path: join(home, 'Work'), personalization: identity })
  const { obligation } = await request('obligations.create', makeNewTask())
  const { obligationId, revision: expectedRevision } = obligation
  const { memory } = services
  const { store, applier } = shell.workspace.require('health').decisions
  const { workspaceId } = memory.manifest
  // The operation is spread last, so a revision of its own replaces the one from the creation of
  // the task. What is returned is the stored record, which is what apply takes.
  const recommend = async (decisionId: string, operation: object) => {
    const decision = await makeDecision({ memory, workspaceId }, obligationId, {
      decisionId,
      proposedOperations: [{ documentId: obligationId, expectedRevision, ...operation } as never],
    })
    await store.recordBatch([decision])
    return store.get(decisionId)
  }
  const open = async () => (await request('obligations.week', {})).open

  await applier.apply(
    await recommend('due', { type: 'update-fields', fields: { due: '2030-06-01' } }),
  )
  expect(await open()).toMatchObject([{ due: { date: '2030-06-01' } }])
  // Fetched anew, since the record handed to apply was read before the change.
  await applier.undo(await store.get('due'))
  expect(await open()).toMatchObject([{ due: null }])

  // The due date was set and taken back in the meantime, so the dismissal names the revision as it
  // is now.
  const { revision } = await request('obligations.get', { obligationId })
  const dismissal = { type: 'trash', expectedRevision: revision }
  await applier.apply(await recommend('dismiss', dismissal))
  expect(await open()).toEqual([])
  await applier.undo(await store.get('dismiss'))
  // The same id and text show that the task itself came back, not a new one like it.
  expect(await open()).toMatchObject([{ obligationId, text: obligation.text }])
})
