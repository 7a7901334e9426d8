/*
 * Records runs in a real store and checks which notices come out of them: when they begin, what
 * settles them, how they are dismissed and how they survive damage or a wrong clock. Most tests
 * start from the same failure of one step with the targets "inbox" and "sent", then record a later
 * run and read the notices again. The order of the recorded runs matters, since each one is judged
 * by what came before it. Other tests change the tables directly to see what the store makes of
 * it.
 */
import SqliteDatabase from 'better-sqlite3'
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeWork } from '../../../test/support/supervisedWork.ts'
import { checkpointProofSchema } from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { SourceAccess } from '../../shared/records/sources.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { problemForFailureCode } from '../../shared/routines/problemForFailureCode.ts'
import { busyTimeoutMs } from '../database/RoutineDatabase.ts'
import { addLink } from '../work/linkedWorks.ts'

const workspaceId = 'workspace-1'
const at = (time: string) => `2030-05-01T${time}:00.000Z`

/** A run of the e-mail triage that ended at a time, with what its one step tells. */
const makeRun = (
  occurrenceId: string,
  time: string,
  receipt: Partial<StepReceipt>,
  fields: Partial<RoutineOccurrence> = {},
) =>
  makeOccurrence({
    occurrenceId,
    routineIds: ['email-triage'],
    state: receipt.outcome === 'partial' ? 'partial' : 'completed',
    startedAt: at(time),
    completedAt: at(time),
    stepReceipts: [makeStepReceipt('email-triage', { completedAt: at(time), ...receipt })],
    ...fields,
  })

/**
 * The source that the failure was about. A later read settles the failure if it was made through
 * this same access.
 */
const access: SourceAccess = {
  providerId: 'google',
  connectorId: 'gmail',
  resource: 'mail',
  accountId: 'ann',
  identityRevision: null,
}
const integrity = problemForFailureCode('email-triage', 'integrity', false)
const failure: Partial<StepReceipt> = {
  outcome: 'partial',
  failedTargetIds: ['inbox', 'sent'],
  issueCode: 'operation-failed',
  problem: { ...integrity, sourceAccess: access },
}
/**
 * Says that a result was verified. The tests of a claim without proof leave it out.
 */
const verification = {
  workId: 'work-1',
  generation: 0,
  evidenceRevision: '1',
  checkedAt: at('09:00'),
  status: 'verified' as const,
}
/**
 * The proof that a source was read at a time, together with the verification. The time is what
 * gets compared with the failure.
 */
const seenAt = (time: string) => ({
  verification,
  sourceObservations: [{ access, observedAt: at(time) }],
})

const done = { completedTargetIds: ['inbox'] }

test('a step that fails anew is a new matter, though its first failure is shown with another', async () => {
  const { store } = await openRoutineStore()
  const tidy = 'memory-tidy-daily'
  const review = 'memory-reconcile-weekly'
  const record = async (
    time: string,
    outcome: 'partial' | 'completed',
    steps: string[],
    issueCode: StepReceipt['issueCode'] = null,
  ) => {
    const receipt = { outcome, completedAt: at(time), verification, issueCode }
    const stepReceipts = steps.map((stepId) => makeStepReceipt(stepId, receipt))
    const routineIds = [tidy, review] as const
    // The routines are cut to as many as there are steps. This fits because the steps are always
    // given from the first routine on.
    const fields = { routineIds: routineIds.slice(0, steps.length), stepReceipts }
    await store.recordOccurrence(makeRun(`at-${time}`, time, { outcome }, fields))
  }
  // Both steps fail at 08:00. The first one fails again with another code, succeeds at 09:00 and
  // fails anew at 10:00, while the second isn't run again.
  await record('08:00', 'partial', [tidy, review])
  await record('08:30', 'partial', [tidy], 'repair-failed')
  await record('09:00', 'completed', [tidy])
  await record('10:00', 'partial', [tidy])
  const issues = await store.issues(workspaceId)
  // The success at 09:00 ended the first matter of the tidy step, so its notice begins at 10:00.
  // The review step has had no success and keeps 08:00.
  expect(issues.map(({ stepId, firstSeenAt }) => [stepId, firstSeenAt])).toEqual([
    [review, at('08:00')],
    [tidy, at('10:00')],
  ])
})

test('a notice that the user dismissed stays away until it is seen again', async () => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  const [issue] = await store.issues(workspaceId)
  expect(issue).toMatchObject({ targetIds: ['inbox', 'sent'], dismissed: false })
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  // No targets are named in the request, yet the dismissal covers both that the notice had.
  await store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt })
  expect(await store.issues(workspaceId)).toMatchObject([{ id: issueId, dismissed: true }])

  // "inbox" is settled by this run. What is left, "sent", was last seen at 08:00, so the dismissal
  // still holds for the smaller notice.
  await store.recordOccurrence(makeRun('half', '08:30', { ...done, ...seenAt('08:30') }))
  expect(await store.issues(workspaceId)).toMatchObject([{ targetIds: ['sent'], dismissed: true }])

  // Both targets fail again at 09:00, which is later than the dismissal, and the same notice id
  // comes back as not dismissed.
  await store.recordOccurrence(makeRun('second', '09:00', failure))
  expect(await store.issues(workspaceId)).toMatchObject([{ id: issueId, dismissed: false }])
  // The old request still names the first run and 08:00, while the notice now tells of the second.
  await expect(
    store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt }),
  ).rejects.toThrow('This notice has changed.')
})

/**
 * Differs from the access of the failure in nothing but the account.
 */
const otherAccess = { access: { ...access, accountId: 'bob' }, observedAt: at('09:00') }

test('a notice without targets remembers since when it lasts, however many runs fail', async () => {
  const { store } = await openRoutineStore()
  for (const time of ['08:00', '09:00', '10:00', '11:00']) {
    // The failure names no targets, so its beginning can't be remembered by target and must be
    // kept with the notice itself.
    await store.recordOccurrence(makeRun(time, time, { ...failure, failedTargetIds: [] }))
  }
  expect(await store.issues(workspaceId)).toMatchObject([
    { targetIds: [], occurrenceId: '11:00', firstSeenAt: at('08:00'), lastSeenAt: at('11:00') },
  ])
})

test('a notice tells all runs that have failed alike, and only few of them are read again', async () => {
  const { store, database } = await openRoutineStore()
  // The ids run from "10:00" to "21:00" and serve as times too, so that sorting them as text gives
  // the order of the runs.
  const ids = Array.from({ length: 12 }, (_, index) => `${10 + index}:00`)
  for (const id of ids) await store.recordOccurrence(makeRun(id, id, failure))
  const told = { occurrenceIds: ids, sourceOccurrenceId: '21:00' }
  expect(await store.issues(workspaceId)).toMatchObject([
    { firstSeenAt: at('10:00'), occurrenceCount: 12, targetRecovery: { inbox: told, sent: told } },
  ])
  // All twelve runs are named by the notice, but just the first and the latest stay hot. The ten
  // between them only repeat the failure.
  const hot = database.sql.prepare('SELECT id FROM runs WHERE hot = 1 ORDER BY id').pluck().all()
  expect(hot).toEqual(['10:00', '21:00'])
})

// Each case gives the later receipt, other fields of its run and the targets that must remain. To
// settle a target, the run has to complete it, be verified, and have read the same account after
// the failure at 08:00, through the same AI provider. Each of the last four cases breaks one of
// these conditions, or lacks the proof altogether, and leaves both targets.
test.each<[string, Partial<StepReceipt>, Partial<RoutineOccurrence>, string[]]>([
  ['one of its targets, done', { ...done, ...seenAt('09:00') }, {}, ['sent']],
  ['all, done', { completedTargetIds: ['sent', 'inbox'], ...seenAt('09:00') }, {}, []],
  ['a claim without proof', done, {}, ['inbox', 'sent']],
  ['a read from before the failure', { ...done, ...seenAt('08:00') }, {}, ['inbox', 'sent']],
  [
    'a read of another account',
    { ...done, verification, sourceObservations: [otherAccess] },
    {},
    ['inbox', 'sent'],
  ],
  [
    'a run through another AI provider',
    { ...done, ...seenAt('09:00') },
    { requestedProfile: { providerId: 'openai', modelId: null, reasoningOptionId: null } },
    ['inbox', 'sent'],
  ],
])('what a later run leaves of a notice: %s', async (_, receipt, fields, expected) => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  await store.recordOccurrence(makeRun('second', '09:00', receipt, fields))
  const issues = await store.issues(workspaceId)
  expect(issues.flatMap(({ targetIds }) => targetIds)).toEqual(expected)
})

// A notice without targets can't say which of them failed. A run that was limited to "inbox"
// therefore proves too little to end it.
test.each([
  ['a whole run', {}, 0],
  ['a run of some targets', { targetIds: ['inbox'] }, 1],
])('%s can settle a notice without targets', async (_, fields, count) => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', { ...failure, failedTargetIds: [] }))
  await store.recordOccurrence(makeRun('second', '09:00', seenAt('09:00'), fields))
  expect(await store.issues(workspaceId)).toHaveLength(count)
})

test('a supervised retry settles what it recovers, though it was bound to an AI account since', async () => {
  const { store, database } = await openRoutineStore()
  // What was chosen for the first run, without an account. The profile below is the same choice
  // after it was bound to one, and the retry runs with that profile.
  const selection = {
    providerId: 'anthropic',
    connectionId: 'c',
    modelId: null,
    reasoningOptionId: null,
  }
  const profile = { ...selection, accountScope: 'ann' }
  const first = makeRun('first', '08:00', failure, { requestedProfile: selection })
  await store.recordOccurrence(first)
  const [issue] = await store.issues(workspaceId)
  // The work that the retry itself does. Its expected revisions carry the same connection and
  // account as the bound profile.
  const own = makeWork({
    id: 'own',
    routineId: 'email-triage',
    generation: 0,
    expectedRevisions: { runtimeConnection: 'c', runtimeAccount: 'ann' },
    checkpoint: { occurrenceId: 'retry' },
  })
  // Ties the recovery to the failed run: its id, the scope it had before the account was known,
  // the recovering work, and the work at the root with its generation.
  const recoverySource = {
    occurrenceId: 'first',
    scope: accessScopeKey(first),
    workIds: ['recovery'],
    roots: [{ id: 'own', generation: 0 }],
  }
  // The recovery has a checkpoint of its own, which names the notice, the step and the one target
  // to recover. The binding in it links the old selection to the new profile.
  const recovery = {
    ...own,
    id: 'recovery',
    checkpoint: {
      issueId: issue?.id,
      stepId: 'email-triage',
      recoveryTarget: 'inbox',
      runtimeBinding: { selection, profile, observedAt: at('08:30'), recoverySource },
    },
  }
  // Both works and their links to the retry must be in the store before the retry is recorded, as
  // that is when its result is weighed.
  database.transaction(() => {
    for (const work of [own, recovery]) {
      database.supervision.save('work', work)
      addLink(database, workspaceId, 'retry', work.id)
    }
  })
  // The receipt has to name the work that verified it, here "own" instead of the default one.
  const receipt = { ...done, ...seenAt('09:00'), verification: { ...verification, workId: 'own' } }
  await store.recordOccurrence(
    makeRun('retry', '09:00', receipt, {
      requestedProfile: profile,
      retry: {
        sourceOccurrenceId: 'first',
        stepId: 'email-triage',
        targetIds: ['inbox'],
        automatic: true,
        supervision: { workIds: ['recovery'], strategy: 'resume' },
      },
    }),
  )
  // The retry was for "inbox" alone, so "sent" remains open.
  expect(await store.issues(workspaceId)).toMatchObject([{ targetIds: ['sent'] }])
})

test('what earlier turns of a step have proven counts with its last one', async () => {
  const { store, database } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  const work = makeWork({ generation: 0 })
  // An earlier turn completed "inbox" and read the source at 08:30, after the failure. The last
  // receipt will tell of "sent" alone.
  const proof = checkpointProofSchema.parse({
    workId: work.id,
    workspaceId,
    generation: 0,
    receipt: makeStepReceipt('email-triage', {
      completedAt: at('08:30'),
      sourceObservations: seenAt('08:30').sourceObservations,
      ...done,
    }),
  })
  // The proof is filed under the digest of its content, and the last receipt points to it by that
  // id.
  const id = recordDigest(proof)
  database.transaction(() => database.supervision.save('work', work))
  const last = makeRun('second', '09:00', {
    ...seenAt('09:00'),
    completedTargetIds: ['sent'],
    priorProof: { id, pages: 1 },
  })
  // A receipt that refers to a proof the store doesn't have is refused as a whole, instead of
  // counting without it.
  await expect(store.recordOccurrence(last)).rejects.toThrow('Checkpoint proof is unavailable.')
  // One of the two saved texts is damaged on purpose; the intact one is enough to read the proof.
  database.sql
    .prepare('INSERT INTO receipt_proofs VALUES (?, ?, ?, ?, ?)')
    .run(id, workspaceId, work.id, 'damaged', JSON.stringify(proof))
  await store.recordOccurrence(last)
  // "inbox" from the earlier turn and "sent" from the last one settle the notice together.
  expect(await store.issues(workspaceId)).toEqual([])
})

test('notices that were changed behind the back of the store are found anew, also while it is locked', async () => {
  const { store, database, path } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  const issues = await store.issues(workspaceId)
  const revision = await store.revision()
  // The text of the notice changes, but nothing else that belongs to it, as if another program had
  // written to the file.
  database.sql.exec(`UPDATE issues SET payload = replace(payload, 'inbox', 'other')`)

  const other = new SqliteDatabase(path)
  // A second connection takes the write lock, so the store can read but not save.
  other.exec('BEGIN IMMEDIATE')
  const start = performance.now()
  expect(await store.issues(workspaceId)).toEqual(issues)
  // The right notices must come at once, without waiting until the lock times out.
  expect(performance.now() - start).toBeLessThan(busyTimeoutMs)
  other.exec('ROLLBACK')
  other.close()
  // Nothing could be saved under the lock, so the revision is still the old one.
  expect(await store.revision()).toBe(revision)

  expect(await store.issues(workspaceId)).toEqual(issues)
  // With the lock gone, the first read saves the repaired notices and raises the revision by one.
  // The next read finds them in order and must not raise it again.
  expect(await store.revision()).toBe(revision + 1)
  await store.issues(workspaceId)
  expect(await store.revision()).toBe(revision + 1)
})

test('a run that is damaged beyond repair while it waits is told of in a notice', async () => {
  const { store, database } = await openRoutineStore()
  await store.recordOccurrence(makeOccurrence({ occurrenceId: 'waiting' }))
  await store.recordOccurrence(makeOccurrence({ occurrenceId: 'done', state: 'completed' }))
  // A run is saved in two places, and both texts are ruined here, so neither can restore the
  // other. The other columns keep their values.
  const damage = `UPDATE runs SET payload = 'x';
    UPDATE routine_record_committed SET record = '' WHERE kind = 'run'`
  database.sql.exec(damage)
  // Damaged runs are left out of the lists instead of making them fail.
  expect(await store.activeOccurrences(workspaceId)).toEqual([])
  expect((await store.history(workspaceId, {})).items).toEqual([])
  const [issue, ...others] = await store.issues(workspaceId)
  // Both runs are damaged, but the completed one was no longer needed and gets no notice.
  expect(others).toEqual([])
  // The routine can still be told, because it comes from a column and not from the ruined text.
  expect(issue).toMatchObject({
    id: 'store-integrity:waiting',
    routineId: 'calendar-refresh',
    problem: { code: 'integrity' },
  })
  const { id: issueId, occurrenceId, lastSeenAt } = issue!
  // This notice has no targets, so the dismissal holds through the same run and the same time.
  await store.dismissIssue(workspaceId, { issueId, occurrenceId, lastSeenAt })
  expect(await store.issues(workspaceId)).toMatchObject([{ dismissed: true }])
})

test('a clock that is days behind for a while ends neither notices nor retries', async () => {
  const { store } = await openRoutineStore()
  await store.recordOccurrence(makeRun('first', '08:00', failure))
  // By this clock the failure lies eleven days ahead. That is not far enough for it to be
  // forgotten.
  await store.forgetFailuresAhead(workspaceId, '2030-04-20T08:00:00.000Z')
  expect(await store.issues(workspaceId)).toHaveLength(1)
})

test('results from a clock that was years ahead hide no later failure, and keep no notice', async () => {
  const { store } = await openRoutineStore()
  const targets = async () => (await store.issues(workspaceId)).flatMap((issue) => issue.targetIds)
  // The problem names no source here, so a verified result can settle it without an observation of
  // one.
  const failed = { ...failure, problem: integrity }
  const done = { completedTargetIds: ['inbox', 'sent'], verification }
  const perform = async (id: string, endedAt: string, result: Partial<StepReceipt>) => {
    const receipt = { ...result, startedAt: endedAt, completedAt: endedAt }
    const run = makeRun(id, '08:00', receipt, { startedAt: endedAt, completedAt: endedAt })
    // Each run is recorded twice under the same id, as it starts and as it ends, the way a real
    // run reaches the store.
    await store.recordOccurrence({ ...run, state: 'running', completedAt: null, stepReceipts: [] })
    await store.recordOccurrence(run)
  }
  const ahead = '2036-05-01T08:00:00.000Z'
  // The success carries a time in 2036, and still settles the failure that was recorded before it.
  await perform('first', at('08:00'), failed)
  await perform('second', ahead, done)
  expect(await targets()).toEqual([])
  // By its time this failure is years older than that success, but it was recorded later and must
  // be shown.
  await perform('third', at('09:00'), failed)
  expect(await targets()).toEqual(['inbox', 'sent'])

  // Now the other way round: a failure from 2036 is settled by a success at 10:00 that comes after
  // it, and the next failure at 11:00 is shown again.
  await perform('fourth', ahead, failed)
  await perform('fifth', at('10:00'), done)
  expect(await targets()).toEqual([])
  await perform('sixth', at('11:00'), failed)
  expect(await targets()).toEqual(['inbox', 'sent'])
})
