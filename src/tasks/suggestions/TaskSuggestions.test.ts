/*
 * Runs proposals through promoteCandidates and the user's answers through resolveCandidates, then
 * compares what became of them in the task list, among the waiting suggestions and in the files on
 * disk. Lists are opened afresh for each test, or for each round of a loop, so nothing carries
 * over. Two candidates made from the same words count as the same source, which is how the tests
 * propose something a second time. Stops are imitated by a guard that throws, or by putting a
 * candidate file back where a finished run would have removed it.
 */
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeCandidate } from '../../../test/support/makeTasks.ts'
import { openTaskLists } from '../../../test/support/openTaskLists.ts'
import type { ObligationCandidate } from '../../shared/records/tasks.ts'

const automatic = (candidate: ObligationCandidate) => ({ candidate, autoAccept: true })
const forReview = (candidate: ObligationCandidate) => ({ candidate, autoAccept: false })

test('each source becomes one task or suggestion, and none after it was dismissed', async () => {
  const { suggestions, tasks, candidates } = await openTaskLists()
  const place = suggestions.promoteCandidates.bind(suggestions)
  // Both cite one source, so the second has to meet the decision on the first inside the same
  // batch, before any task is written.
  const [call, callAgain] = [makeCandidate('I will call'), makeCandidate('I will call')]
  const [accepted, existing, queued, queuedToo] = await place([
    automatic(call),
    automatic(callAgain),
    forReview(makeCandidate('I will pay')),
    forReview(makeCandidate('I will pay')),
  ])
  expect(accepted).toMatchObject({ status: 'accepted', mutation: { undoAvailable: true } })
  const { obligationId, revision } = (await tasks.today()).open[0]!
  // The revision matches the written task although this item was settled before the write: it is
  // filled in afterwards.
  expect(existing).toEqual({ status: 'existing', obligationId, revision })
  expect(queuedToo).toEqual(queued)
  expect(await candidates.all()).toHaveLength(1)

  await tasks.complete(obligationId, revision)
  // A completed task still owns its source. The revision is left out because this test is only
  // about which task answers.
  expect(await place([automatic(makeCandidate('I will call'))])).toMatchObject([
    { status: 'existing', obligationId },
  ])
  // The revision is read again, since the one from before the completion needn't be current any
  // more.
  const reopened = await tasks.reopen(obligationId, (await tasks.get(obligationId)).revision)
  await tasks.dismiss(obligationId, reopened.obligation.revision)
  const [waiting] = await candidates.all()
  expect((await suggestions.resolveCandidates([waiting!.candidateId], 'dismiss')).items).toEqual([])
  // One source was dismissed as a task, the other as a suggestion. Both lead to the same answer,
  // whether or not the item would be accepted automatically.
  expect(
    await place([automatic(makeCandidate('I will call')), forReview(makeCandidate('I will pay'))]),
  ).toEqual([{ status: 'suppressed' }, { status: 'suppressed' }])
  expect((await tasks.today()).open).toEqual([])
})

test('only a deleted note makes its source unwanted, not one with a mistake', async () => {
  const { root, suggestions, tasks, memory, read, write } = await openTaskLists()
  const place = () => suggestions.promoteCandidates([automatic(makeCandidate('I will call'))])
  await place()
  const { obligationId, revision } = (await tasks.today()).open[0]!
  const path = `Notes/Obligations/${obligationId}.md`
  const text = await read(path)
  const placement = { kind: 'accepted', obligationId, revision } as const
  const fingerprint = makeCandidate('I will call').draft.sources[0]!.fingerprint
  // The receipt keeps the revision from the first placement, so later edits show up as a
  // difference from it.
  const verify = () => suggestions.verifyCapturePlacement({ ...placement, fingerprint })
  expect(await verify()).toBe('verified')

  // The misspelt state damages the note without removing it. Its source must stay taken, or the
  // next pass would create a second task beside the note that the user is still editing.
  await write(path, text.replace('state: open', 'state: opne'))
  await memory.rebuildDerivedState()
  expect(await place()).toMatchObject([{ status: 'existing', obligationId }])
  expect(await verify()).toBe('superseded')
  await write(path, text)
  await write(`Notes/Obligations/${obligationId} (copy of Anna).md`, text)
  await memory.rebuildDerivedState()
  // With the text restored, the first revision is valid again, and a second file with the same
  // task inside doesn't change the answer.
  expect(await place()).toMatchObject([{ status: 'existing', obligationId, revision }])
  await rm(join(root, `vault/Notes/Obligations/${obligationId} (copy of Anna).md`))
  await memory.rebuildDerivedState()

  // Only now is the note really gone, so the same proposal turns from existing into suppressed.
  await memory.trash(obligationId, revision)
  expect(await verify()).toBe('superseded')
  expect(await place()).toEqual([{ status: 'suppressed' }])
})

test('whatever step a placement is stopped at, the same work finishes it with one task', async () => {
  // Each round stops one check later than the last: with step 3, three checks pass and the fourth
  // throws. A round whose step lies beyond the last check simply finishes, and the second call
  // then meets its tasks.
  for (let step = 0; step < 8; step++) {
    const { suggestions, tasks, candidates } = await openTaskLists()
    const owner = { workId: 'work', generation: 1 }
    let calls = 0
    const guard = {
      assertCurrent() {
        if (calls++ === step) throw new Error('stopped')
      },
      placementOwner: () => owner,
      mayResumePlacement: ({ workId }: typeof owner) => workId === 'work',
    }
    const items = () => [automatic(makeCandidate('I will call')), automatic(makeCandidate('Pay'))]
    await suggestions.promoteCandidates(items(), guard).catch(() => {})
    // The user goes on with what is there.
    const [task] = (await tasks.today()).open
    // Changes the text and the revision between the two runs, so that a second run which wrote the
    // task again would be noticed.
    if (task) await tasks.update(task.obligationId, task.revision, { text: 'My own words' })

    // Adding one to negative infinity leaves it as it is, so the counter can't reach the step
    // again and the second run isn't stopped.
    calls = Number.NEGATIVE_INFINITY
    await suggestions.promoteCandidates(items(), guard)
    const { open } = await tasks.today()
    // Two sources give two tasks, however much of the first run had been done.
    expect(open).toHaveLength(2)
    if (task) expect(open.map(({ text }) => text)).toContain('My own words')
    expect(await candidates.all()).toEqual([])
  }
})

test('another pass leaves an interrupted placement to the user', async () => {
  const { suggestions, tasks, candidates } = await openTaskLists()
  const [interrupted, mine] = [makeCandidate('I will call'), makeCandidate('I will call')]
  const placementOwner = { workId: 'other', generation: 1 }
  // Leaves the state of a placement that stopped after saving its candidate: the file is there
  // with its owner, but no task and no index entry.
  await candidates.put({ ...interrupted, placementIntent: 'automatic', placementOwner })
  const guard = { assertCurrent() {}, mayResumePlacement: () => false }
  // The answer names the candidate that was already waiting, not the new one with the same source.
  const queued = { status: 'queued', candidateId: interrupted.candidateId }
  expect(await suggestions.promoteCandidates([automatic(mine)], guard)).toEqual([queued])
  await suggestions.resolveCandidates([interrupted.candidateId], 'accept')
  expect((await tasks.today()).open).toMatchObject([{ text: 'I will call', origin: 'extracted' }])
  const { fingerprint } = mine.draft.sources[0]!
  // The suggestion's file is gone by now. The receipt is still verified, because the index leads
  // from the fingerprint to a task that cites it.
  const placement = { kind: 'queued', candidateId: interrupted.candidateId, fingerprint } as const
  expect(await suggestions.verifyCapturePlacement(placement)).toBe('verified')
})

test('the user accepts many at once, changes one first, and is told when one is gone', async () => {
  const { root, suggestions, tasks, candidates } = await openTaskLists()
  const made = ['Call', 'Pay', 'Write'].map((said) => makeCandidate(said))
  await suggestions.promoteCandidates(made.map(forReview))
  const ids = made.map(({ candidateId }) => candidateId)
  await expect(suggestions.resolveCandidates([...ids, 'gone'], 'accept')).rejects.toMatchObject({
    message: 'One or more task candidates no longer exist',
  })
  // The missing id is noticed before anything is accepted, so the other three still wait.
  expect(await candidates.all()).toHaveLength(3)
  const change = { text: 'Pay Bo', scheduledFor: '2030-05-02' }
  await suggestions.editAndAcceptCandidate(ids[1]!, change)
  const rest = await suggestions.resolveCandidates([ids[0]!, ids[2]!], 'accept')
  expect(rest).toEqual({ items: [], nextCursor: null })
  const { open } = await tasks.week()
  expect(open.map(({ text }) => text)).toEqual(['Call', 'Pay Bo', 'Write'])

  // A suggestion that was left over goes with its acceptance, and the task stays as it is.
  await candidates.put(made[1]!)
  // The source already has the edited task. Accepting the leftover must only remove its file and
  // not bring back the text 'Pay'.
  await suggestions.resolveCandidates([ids[1]!], 'accept')
  expect(await candidates.all()).toEqual([])
  expect((await tasks.week()).open).toEqual(open)

  // The user dismissed one, and the application was ended before its file was gone.
  const [dismissed, good] = [makeCandidate('Not this'), makeCandidate('But this')]
  await candidates.suppress([dismissed], '2030-05-01T08:00:00Z')
  // Puts the dismissed file back next to a good one, while the index still holds null for its
  // source.
  for (const candidate of [dismissed, good]) await candidates.put(candidate)
  const both = [dismissed.candidateId, good.candidateId]
  // The call fails because one of two is missing from the results, yet the good one has become a
  // task by then.
  await expect(suggestions.resolveCandidates(both, 'accept')).rejects.toThrow(
    'This task suggestion was already dismissed or changed.',
  )
  expect((await tasks.week()).open.map(({ text }) => text)).toContain('But this')

  // Half a JSON document makes the index unreadable. Placement must fail then, because dismissed
  // sources could no longer be told from new ones.
  await writeFile(join(root, '.tav/obligations/processed.json'), '{')
  await expect(
    suggestions.promoteCandidates([forReview(makeCandidate('New'))]),
  ).rejects.toMatchObject({ code: 'uncertain-outcome' })
  // The refused proposal left no file, and the leftover of the dismissed one has gone too.
  expect(await readdir(join(root, '.tav/obligations/candidates'))).toEqual([])
})
