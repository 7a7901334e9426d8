/*
 * Runs refreshMail turn by turn over a triage store in a test folder, while one changeable object
 * plays the mailbox, the memories and the AI. openTriage builds this world, and its check function
 * repeats refreshMail until no targets remain, handing the remaining and the failed target IDs of
 * one turn to the next. What the mailbox and the AI were asked is collected in scans and judged,
 * which the tests compare with the account state in the store. Both lists grow over a whole test,
 * so a test either empties them or counts on from its earlier checks. One test goes through
 * EmailTriageRoutineHandler instead, to see the continuation between turns.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  mailAccount,
  makeMailMessage,
  makeMailThread,
  makeReplyDraft,
  makeTriageRecord,
} from '../../../../test/support/mailThreads.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { makeTurns } from '../../../../test/support/makeTurns.ts'
import { TestClock } from '../../../../test/support/TestClock.ts'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import { RetryAllowance } from '../../../runtime/stages/RetryAllowance.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { AcquisitionScope } from '../../../shared/node/supervision/acquisitionScope.ts'
import type { MailThread } from '../../../shared/records/emailTriage.ts'
import type { RoutineContinuation } from '../../../shared/records/routineProgress.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import type { MailScanRequest, MailScanResult } from '../../MailSource.ts'
import { threadReadTarget } from '../../threads/readTargets.ts'
import { TextMatches } from '../judging/TextMatches.ts'
import { EmailTriageRoutineHandler } from '../routine/EmailTriageRoutineHandler.ts'
import { EmailTriageStore } from '../state/EmailTriageStore.ts'
import type { RefreshRequest, RefreshResult } from './RefreshRequest.ts'
import { type RefreshContext, refreshMail } from './refreshMail.ts'

const hour = 3_600_000
/**
 * The store keeps its accounts under this identity and not under the accountId, so the account
 * helper looks them up by it.
 */
const identity = mailAccountIdentity(mailAccount)

/** The triage over a mailbox that answers what the test puts into `found`. */
async function openTriage() {
  const store = new EmailTriageStore(await makeTestFolder())
  onTestFinished(() => store.close())
  const clock = new TestClock()
  const scans: MailScanRequest[] = []
  const judged: string[][] = []
  // The fakes read these fields at each call, so a test can change one between two checks, or even
  // while a batch is judged, without building anything anew.
  const play = {
    accounts: [mailAccount],
    found: {} as Partial<MailScanResult>,
    memory: 'as it was',
    freshStart: null as string | null,
    /** While the AI thinks. */
    meanwhile: async () => {},
    failure: undefined as Error | undefined,
  }
  const context: RefreshContext = {
    store,
    clock,
    changed() {},
    freshStart: async () => play.freshStart,
    source: {
      access: async () => ({ accounts: play.accounts, state: 'ready' }),
      async scan(request: MailScanRequest): Promise<MailScanResult> {
        // Noted before anything is answered, so the number of entries tells how often the mailbox
        // was really asked.
        scans.push(request)
        const { threads = [] } = play.found
        // These are the answers of a mailbox that was read to its end. What a test puts into found
        // is spread last and replaces them one by one; the read message IDs follow from the
        // threads unless a test sets them too.
        return {
          threads,
          retiredTargets: [],
          unfinishedReads: [],
          cursor: null,
          readMessageIds: threads.flatMap((thread) =>
            thread.messages.map((each) => each.messageId),
          ),
          scanComplete: true,
          complete: true,
          ...play.found,
        }
      },
    } as never,
    memories: {
      prepare: async () => ({ matches: new TextMatches(), candidates: [] }),
      // The revision is a hash of the memory text. Another text therefore gives another context
      // revision, which makes threads already judged due again.
      select: () => ({ documentIds: [], revision: sha256Hex(play.memory) }),
      contextOf: async (choices) => choices.map(() => ({ blocks: [] })),
      context: async () => ({ blocks: [] }),
      forget() {},
    },
    reasoner: {
      draft: async () => '',
      async run(_request, { prompt }) {
        // The fake takes the threads out of the prompt itself. It depends on this heading standing
        // directly before the JSON, with nothing after it, and fails to parse if the prompt is
        // built otherwise.
        const threads: MailThread[] = JSON.parse(prompt.split('THREADS (evidence):\n')[1]!)
        // A batch is noted before the failure is thrown, so judged also holds the batches that got
        // no answer.
        judged.push(threads.map(({ subject }) => subject))
        if (play.failure) throw play.failure
        await play.meanwhile()
        const items = threads.map(({ threadId }) => {
          return { threadId, disposition: 'worth-knowing', reason: 'Because.' }
        })
        return { text: '', value: { items } }
      },
    },
  }
  // Each check gets a source operation of its own from this counter, while the turns of one check
  // share it.
  let checks = 0
  /** A whole check, turn by turn. */
  const check = async ({ targetIds: given = [], ...changes }: Partial<RefreshRequest> = {}) => {
    const sourceOperation = sha256Hex(`check ${++checks}`)
    const results: RefreshResult[] = []
    // Failed targets add up over the turns and are handed back each time, so that a later turn
    // knows what was already tried in this check.
    const failed = new Set<string>()
    let scope: AcquisitionScope | undefined
    const acquisitionScopes = {
      // The first scope captured stays for the whole check: later turns get that one back,
      // whatever they bring along.
      capture: async (_key: string, found: AcquisitionScope) => (scope ??= found),
      resolveMail: async () => scope!,
    } as never
    let targetIds = given
    // The first turn has to run even when no targets are given, as an empty list is how a whole
    // check begins. After that, an empty list means that nothing is left.
    do {
      const now = () => clock.now()
      // The deadline is set anew for each turn. A turn that ran out of time is thus followed by
      // one with a full hour.
      const deadlineAt = now().getTime() + hour
      // The changes of a test are spread last and win over these defaults. The target IDs were
      // taken out of them before, or they would undo the progress from turn to turn.
      const result = await refreshMail(context, {
        runProfile: defaultRunProfile('anthropic'),
        signal: new AbortController().signal,
        historyRange: null,
        targetIds,
        failedTargetIds: [...failed],
        execution: {
          now,
          deadlineAt,
          retries: new RetryAllowance(),
          sourceOperation,
          acquisitionScopes,
        },
        ...changes,
      })
      results.push(result)
      for (const id of result.failed.keys()) failed.add(id)
      targetIds = result.remainingTargetIds
    } while (targetIds.length > 0 && results.length < 20)
    // The loop gives up after 20 turns. A check that never comes to an end fails here instead of
    // running on.
    expect(targetIds).toEqual([])
    return results
  }
  const account = async () => (await store.overview()).accounts[identity]!
  return { context, store, clock, scans, judged, play, check, account }
}

/**
 * The same count gives the same thread and message IDs again, so a later scan can find known mail
 * anew. The numbered subjects tell the threads apart in judged.
 */
const mails = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    makeMailThread(`t${index}`, [makeMailMessage(`m${index}`, { subject: `Mail ${index}` })]),
  )

test('each check goes on where the mailbox was left', async () => {
  const { clock, scans, play, check, account } = await openTriage()
  const ago = (hours: number) => new Date(clock.now().getTime() - hours * hour).toISOString()
  const from = ago(24 * 30)
  await check({ historyRange: { from, through: ago(24) } })
  // A check over a chosen range leaves no trace in the account's own progress. The next plain
  // check therefore starts like a first one, seven days back.
  expect(await account()).toMatchObject({ lastCompletedAt: null, scanSince: null })

  // A failed scan that still has a cursor: the next check must take up 'page 2' with the same
  // start, though an hour has passed.
  play.found = { scanComplete: false, cursor: 'page 2', failures: [scanFailure('unavailable')] }
  await check()
  clock.sleep(hour)
  play.found = {}
  await check()
  clock.sleep(24 * hour)
  await check()
  play.freshStart = ago(3)
  await check()
  // ago counts from the clock as it stands now, 25 hours after the first check. So 7 * 24 + 25
  // hours ago is seven days before that check. The scan completed at hour 1 is 24 hours old, and
  // 48 hours of overlap make 72.
  expect(scans.map(({ since, cursor }) => [since, cursor])).toEqual([
    [from, null],
    [ago(7 * 24 + 25), null],
    [ago(7 * 24 + 25), 'page 2'],
    [ago(72), null],
    [ago(3), null],
  ])
  expect(await account()).toMatchObject({ state: 'ready', cursor: null, recovery: [] })
  // The first step lets the fresh start fall behind, the second shows the usual overlap again.
  for (const hours of [50, 1]) {
    clock.sleep(hours * hour)
    await check()
  }
  // The last check was an hour ago, and with 48 hours of overlap the scan starts 49 hours back.
  // The fresh start is by now 3 + 50 + 1 = 54 hours old, so it doesn't cut this off, but it is
  // still passed on as the lower bound.
  expect(scans.at(-1)).toMatchObject({ since: ago(49), notBefore: play.freshStart })

  // For one check, the clock was years ahead.
  play.freshStart = null
  const today = clock.now().toISOString()
  clock.set('2040-01-01T08:00:00Z')
  await check()
  clock.set(today)
  await check()
  // The last completed check now lies in the future. Counting from it would skip years of mail, so
  // the scan falls back to seven days.
  expect(scans.at(-1)!.since).toBe(ago(7 * 24))
})

test('a thread is judged once, and again only for new mail, other memories or a new day', async () => {
  const { clock, judged, play, check, store } = await openTriage()
  const threads = mails(40)
  play.found = { threads }
  await check()
  // A full batch is 15 threads, and one turn judges one batch: 40 threads need three turns, the
  // last with the 10 that are left.
  expect(judged.map((batch) => batch.length)).toEqual([15, 15, 10])
  judged.length = 0
  await check()
  expect(judged).toEqual([])

  clock.sleep(hour)
  play.memory = 'Anna knows more'
  await check()
  // The mail is the same, but the context revision has changed with the memories, so each of the
  // 40 threads is judged again.
  expect(judged.flat()).toHaveLength(40)
  clock.sleep(25 * hour)
  await check()
  // More than a day later the 40 are judged once more with nothing else changed, which makes 80
  // since the list was emptied.
  expect(judged.flat()).toHaveLength(80)

  const [first, second] = threads as [MailThread, MailThread]
  const dismiss = async ({ threadId, incomingVersion }: MailThread) =>
    store.update({ threadIds: [threadId] }, ({ records }) => {
      // A dismissal holds for the incoming mail seen so far. A judgment keeps it while the
      // incoming version is still this one, and clears it otherwise.
      records[threadId]!.dismissedThrough = incomingVersion
    })
  await dismiss(first)
  await dismiss(second)
  judged.length = 0
  const sentAt = '2030-05-02T08:00:00Z'
  const longer = [...first.messages, makeMailMessage('new', { subject: 'Mail 0', sentAt })]
  play.found = { threads: [makeMailThread('t0', longer)] }
  // Another mail comes while the first one is judged.
  play.meanwhile = async () => {
    // It replaces itself before doing anything, so the second mail comes once and the next
    // judgment is left in peace.
    play.meanwhile = async () => {}
    const even = makeMailThread('t0', [...longer, makeMailMessage('newer', { sentAt })])
    await store.update({ threadIds: [first.threadId] }, ({ records }) => {
      records[first.threadId]!.thread = even
    })
  }
  await check()
  // The first answer was for a revision that is no longer stored, so it is dropped and the thread
  // comes up again with both new mails. The other 39 threads are not asked about.
  expect(judged).toEqual([['Mail 0'], ['Mail 0']])
  // New incoming mail has ended the first dismissal, while the second thread got none and stays
  // dismissed.
  expect((await store.record(first.threadId))!.dismissedThrough).toBeNull()
  expect((await store.record(second.threadId))!.dismissedThrough).not.toBeNull()
})

test('a check with a limit looks at one page, and leaves the rest to the next one', async () => {
  const { scans, judged, play, check, account } = await openTriage()
  // Threads that may still grow would normally wait for more pages. As nothing of this mailbox is
  // listed yet, the three are judged all the same.
  const page = { threads: mails(3), scanComplete: false, complete: false, threadsMayGrow: true }
  play.found = { ...page, cursor: 'page 2' }
  const results = await check({ maximumThreads: 100 })
  expect(judged.flat()).toHaveLength(3)
  expect(scans.map(({ maximumThreads }) => maximumThreads)).toEqual([100])
  const ends = results.flatMap(({ failed, completedTargetIds }) => [
    failed.size,
    ...completedTargetIds,
  ])
  // This mixes the number of failures with the completed IDs. An ID is a string and never equals
  // 0, so the line demands both no failures and no completed target.
  expect(ends.every((end) => end === 0)).toBe(true)
  expect(await account()).toMatchObject({ state: 'partial', cursor: 'page 2' })
  play.found = {}
  const completed = (await check()).flatMap((result) => result.completedTargetIds)
  // The second check starts at the stored cursor, and now that the listing has ended the mailbox
  // itself counts as completed.
  expect([scans[1]!.cursor, completed]).toEqual([
    'page 2',
    expect.arrayContaining([mailAccount.accountId]),
  ])
})

test('mailboxes take turns, and share the limit of a check', async () => {
  const { scans, play, check } = await openTriage()
  play.accounts = ['first', 'second', 'third'].map((accountId) => ({ ...mailAccount, accountId }))
  await check({ maximumThreads: 100 })
  // The limit is for the check and not for each mailbox: 100 over three gives 34, 33 and 33, with
  // the odd one going to the first.
  expect(scans.map(({ maximumThreads }) => maximumThreads)).toEqual([34, 33, 33])
  scans.length = 0
  play.found = { scanComplete: false, complete: false, cursor: 'page 2' }
  await check()
  const order = scans.map(({ account }) => account.accountId)
  // After its turn a mailbox with work left goes behind the others, because refreshMail puts its
  // remaining targets at the end of the list.
  expect(order.slice(0, 6)).toEqual(['first', 'second', 'third', 'first', 'second', 'third'])
})

test('of threads that may still grow only the first are judged before the last page, and each page counts as progress', async () => {
  const { context, clock, judged, play } = await openTriage()
  const { makeTurn } = makeTurns('email-triage', clock)
  const handler = new EmailTriageRoutineHandler(context)
  const turn = (continuation?: RoutineContinuation) =>
    handler.run(makeTurn({ runProfile: defaultRunProfile('openai'), continuation }))
  const goesOn = { threads: mails(20), scanComplete: false, complete: false, threadsMayGrow: true }
  const reached: RoutineContinuation[] = []
  // Each page brings the same 20 threads and another cursor, so the cursor is what moves from turn
  // to turn.
  for (const cursor of ['2', '3', '4']) {
    play.found = { ...goesOn, cursor }
    reached.push((await turn(reached.at(-1))).continuation!)
  }
  // The first turn judges a full batch, as nothing was listed before. From then on the other five
  // wait, since more mail might still reach them.
  expect(judged.flat()).toHaveLength(15)
  // A run that seems to stand still rests for half a minute.
  const places = reached.map((each) => JSON.stringify({ ...each, batch: 0 }))
  // The batch number rises with each turn and would make any two continuations differ, so it is
  // levelled out first. What still differs is the hash over the cursors.
  expect(new Set(places).size).toBe(3)
  play.found = { threads: mails(20) }
  await turn(reached.at(-1))
  // With the last page no thread can grow any more and the waiting five follow. The set counts
  // each subject once, even if a thread was judged twice.
  expect(new Set(judged.flat()).size).toBe(20)
})

test('mail that is gone takes its judgment along, but never a draft', async () => {
  const { play, check, store } = await openTriage()
  const [plain, drafted] = mails(2) as [MailThread, MailThread]
  play.found = { threads: [plain, drafted] }
  await check()
  await store.update({ threadIds: [drafted.threadId] }, ({ records }) => {
    records[drafted.threadId] = makeTriageRecord(drafted, { draft: makeReplyDraft('Yes.') })
  })
  // Both threads are retired in the same scan, so the draft is the one thing that decides between
  // them.
  play.found = { retiredTargets: [plain, drafted].map(threadReadTarget) }
  await check()
  expect(await store.record(plain.threadId)).toBeUndefined()
  expect((await store.record(drafted.threadId))!.draft!.body).toBe('Yes.')
})

test('what fails is noted with its reason, and stops nothing else', async () => {
  const { clock, scans, judged, play, check, account } = await openTriage()
  // This thread belongs to another account than the one scanned. Saving it is refused, and the
  // refusal must end up as a noted scan failure instead of breaking the check.
  const other = makeMailThread('x', undefined, { ...mailAccount, accountId: 'somebody else' })
  play.found = { threads: [other] }
  await check()
  expect(await account()).toMatchObject({
    state: 'unavailable',
    recovery: [{ kind: 'scan', failure: { stage: 'scan', code: 'permission' } }],
    failures: [{ stage: 'scan', code: 'permission' }],
  })

  play.found = { threads: mails(16) }
  play.failure = new RoutineStageError('timeout', 'This took too long.')
  await check()
  // A batch of 15 that takes too long sets the limit to (15 + 1) / 2 = 8. A timeout also ends the
  // judging for this check, so there is one step down per check.
  expect(await account()).toMatchObject({ reviewBatchLimit: 8, state: 'partial' })
  await check()
  // Now 8 threads were sent: (8 + 1) / 2 is 4.5, rounded down to 4.
  expect((await account()).reviewBatchLimit).toBe(4)
  // Whoever has taken too long comes last, and can't keep the others from their turn.
  const [tried, next] = judged as [string[], string[]]
  // With 16 threads and 15 of them tried, exactly one is new. It must lead the next batch, before
  // seven that have failed already.
  expect([tried.length, next.length, tried.includes(next[0]!)]).toEqual([15, 8, false])
  play.failure = new RoutineStageError('authentication', 'Sign in first.')
  const [stopped, ...more] = await check()
  // A refused sign-in says nothing about single threads. It is reported once, not 16 times, and no
  // further turn is spent on it.
  expect([stopped!.failed.size, more]).toEqual([1, []])
  play.failure = undefined
  judged.length = 0
  await check()
  // The lowered limit was stored with the account and stays after the AI answers again: 16 threads
  // go out in four batches of 4.
  expect(judged.map((batch) => batch.length)).toEqual([4, 4, 4, 4])
  expect(await account()).toMatchObject({ state: 'ready', recovery: [] })

  const retryNotBefore = new Date(clock.now().getTime() + hour).toISOString()
  const failures = [{ ...scanFailure('rate-limit'), retryNotBefore }]
  play.found = { scanComplete: false, complete: false, failures }
  await check()
  const asked = scans.length
  await check()
  // Until the time named in the failure has come, a check leaves the mailbox alone and doesn't
  // even try a scan.
  expect(scans).toHaveLength(asked)
  clock.sleep(2 * hour)
  play.found = {}
  await check()
  expect(await account()).toMatchObject({ state: 'ready', recovery: [] })
})

test('a check goes on after the computer has slept, and nothing has failed', async () => {
  const { context, clock, judged, play, check, account } = await openTriage()
  play.found = { threads: mails(1) }
  const { scan } = context.source
  context.source.scan = async () => {
    // The real fake is put back first, so that just this one scan fails and the next turn finds
    // the mail.
    context.source.scan = scan
    // Eight hours go far beyond the one hour the turn was given, as if the computer had slept in
    // the middle of the scan.
    clock.sleep(8 * hour)
    throw new RoutineStageError('timeout', 'No time is left.')
  }
  const results = await check()
  // Time lost this way is no failure of the mailbox. The work stays open, and the next turn does
  // it with a deadline of its own.
  expect(results.flatMap(({ failed }) => [...failed])).toEqual([])
  expect(await account()).toMatchObject({ state: 'ready', recovery: [] })
  expect(judged).toEqual([['Mail 0']])
})

test('single pieces of work can be tried again alone', async () => {
  const { scans, judged, play, check, account } = await openTriage()
  const threads = mails(3)
  const failure: SourceFailure = { stage: 'read', code: 'permission', count: 1 }
  const target = { providerThreadId: 'refused', messageIds: ['r'] }
  play.found = { threads, complete: false, unfinishedReads: [{ target, failure }] }
  play.failure = new RoutineStageError('timeout', 'This took too long.')
  const failed = (await check()).flatMap((result) => [...result.failed.keys()])
  // One refused read and three reviews that took too long. The read comes first in the list, on
  // which the destructuring below relies.
  expect(failed).toHaveLength(4)

  play.failure = undefined
  judged.length = 0
  const [read, ...reviews] = failed as [string, ...string[]]
  const [first] = await check({ targetIds: [reviews[0]!, 'of another workspace'] })
  // The scan counted here is the one from the first check: a review works on the stored thread and
  // needs no new look at the mailbox. The unknown ID fails alone and doesn't hold up the other.
  expect([scans.length, judged.flat().length]).toEqual([1, 1])
  expect(first!.completedTargetIds).toEqual([reviews[0]])
  expect([...first!.failed.values()]).toMatchObject([{ problem: { code: 'incomplete-coverage' } }])

  play.found = { threads: [makeMailThread('refused', [makeMailMessage('r')])] }
  const again = (await check({ targetIds: [read] })).flatMap((result) => result.completedTargetIds)
  // Trying a read again asks the mailbox for precisely the messages refused before, and the two
  // other reviews stay noted.
  expect([again, scans[1]!.retryTargets]).toEqual([[read], [target]])
  expect((await account()).recovery.map(({ id }) => id)).toEqual(reviews.slice(1))
  // One of the others is deleted in the mailbox.
  const gone = threads.filter(({ subject }) => !judged.flat().includes(subject)).slice(0, 1)
  play.found = { retiredTargets: gone.map(threadReadTarget) }
  await check()
  // Three were judged since: the review tried alone, the thread once refused, and the last open
  // one. The deleted thread is never asked about, and its open review goes with it.
  expect(judged.flat()).toHaveLength(3)
  expect(await account()).toMatchObject({ state: 'ready', recovery: [] })
})

/**
 * A count of 1 stands for a single failed scan.
 */
function scanFailure(code: SourceFailure['code']): SourceFailure {
  return { stage: 'scan', code, count: 1 }
}
