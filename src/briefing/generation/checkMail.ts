/*
 * Finds out which prepared meetings are affected by newer mail, one mailbox and one time span at a
 * time. `checkMail` answers at once when there is nothing to look at, and turns a failure into a
 * result unless it has to end the whole generation. The looking is done by `MailboxCheck`, which
 * settles a plan, cuts it into batches and puts each to a model, whose answer is held against the
 * reads observed. Plan and batches are looked up in checkpoints, so a later turn can go on from
 * there. Changes and progress gather on the instance and so outlive a thrown failure.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type BriefingFreshnessResult,
  type BriefingSource,
  briefingFreshnessResultSchema,
} from '../../shared/records/briefing.ts'
import type { RunObservation } from '../evidence/ObservedReads.ts'
import { freshnessBatchPrompt, freshnessRepairPrompt } from './briefingPrompts.ts'
import { BriefingContinuation, endsGeneration } from './failures.ts'
import {
  type FreshnessBatch,
  type FreshnessCandidate,
  mailFreshnessBatches,
  splitFreshnessBatch,
} from './freshnessBatches.ts'
import { assertCurrent, type Generation, stageKey } from './Generation.ts'
import { allMailTools, mailConnectorOf, toolsForMailbox } from './mailTools.ts'
import { runPass } from './StagePass.ts'

/** What new mail means for the briefs that are there. */
export interface MailCheck {
  /** For each meeting that it changes, the mail in question. */
  changed: Map<string, BriefingSource[]>
  /** Up to then the mail of all other meetings is known; missing when nobody could look. */
  checkedAt: string | undefined
  /**
   * Goes with a missing `checkedAt`; `changed` may still hold what the finished batches found.
   */
  hasFailed: boolean
}

/**
 * Counts batches, not meetings. Four meetings make two groups; with two mailboxes and ten hours to
 * cover in windows of six, that is 2 × 2 × 2 = 8 batches, just what one call takes on.
 */
const mostRuns = 8
/**
 * Ten minutes, shared by all batches of a check rather than given to each.
 */
const stageMs = 600_000
const failedReason =
  'Recent mail could not be checked; previous briefs were retained and need retry.'

/** Looks in every mailbox for what has come or gone since the briefs were written. */
export async function checkMail(
  generation: Generation,
  candidates: readonly FreshnessCandidate[],
): Promise<MailCheck> {
  const { access, troubles } = generation
  // With no meetings or no permitted mail tool no run is started, and the start of the generation
  // stands as the time checked.
  if (!candidates.length || !allMailTools(access.allowedConnectorTools).length) {
    return { changed: new Map(), checkedAt: generation.startedAt, hasFailed: false }
  }
  // Made outside the `try`, because the `catch` still needs its `changed` and `progress`.
  const check = new MailboxCheck(generation)
  try {
    return await check.run(candidates)
  } catch (failure) {
    // The order counts: a continuation is no trouble to note, and a cancelled or ended generation
    // must not come back as a mere failed mail check.
    if (failure instanceof BriefingContinuation) return troubles.continueLater(failure)
    if (generation.request.signal.aborted || endsGeneration(failure)) throw failure
    troubles.note(failure, 'freshness', check.progress)
    troubles.reasons.push(failedReason)
    return { changed: check.changed, checkedAt: undefined, hasFailed: true }
  }
}

/**
 * Good for one `run`: the deadline starts in the constructor, and the count of runs is never
 * reset.
 */
class MailboxCheck {
  readonly changed = new Map<string, BriefingSource[]>()
  readonly progress = { completed: 0, total: 0 }
  #generation: Generation
  #deadlineAt: number
  #runs = 0
  /**
   * Kept while the other batches go on, so that one bad mailbox doesn't hide what the others hold.
   */
  #firstFailure: unknown

  constructor(generation: Generation) {
    this.#generation = generation
    this.#deadlineAt = generation.needs.clock.now().getTime() + stageMs
  }

  async run(candidates: readonly FreshnessCandidate[]): Promise<MailCheck> {
    const accounts = this.#generation.access.externalAccounts.filter(({ resources }) =>
      resources.includes('mail'),
    )
    if (!accounts.length) throw incomplete('No authorized mail account could be checked.')
    const plan = await this.#plan(candidates)
    const wanted = new Set(candidates.map(({ meetingId }) => meetingId))
    // Batches are cut from the whole plan and only then filtered. Cutting from the wanted meetings
    // alone would group them differently, and the keys of batches already done would no longer
    // match.
    const batches = mailFreshnessBatches(plan.candidates, accounts, plan.through).filter((batch) =>
      batch.candidates.some(({ meetingId }) => wanted.has(meetingId)),
    )
    this.progress.total = batches.length
    // It grows when a batch turns out to be too much for one run.
    for (const batch of batches) {
      const smaller = await this.#splitUnfinished(batch)
      if (smaller.length > 1) {
        // `for...of` also reaches what is pushed during the loop, so the pieces are checked after
        // the batches already waiting. They replace one batch: twelve pieces raise the total by
        // eleven.
        batches.push(...smaller)
        this.progress.total += smaller.length - 1
      } else await this.#check(batch)
    }
    // Thrown only after every batch had its turn. Returning `plan.through` here would mark mail as
    // known that a failed batch never covered.
    if (this.#firstFailure) throw this.#firstFailure
    return { changed: this.changed, checkedAt: plan.through, hasFailed: false }
  }

  /** All turns of a run look at the same time span, so that none repeats what another has done. */
  async #plan(candidates: readonly FreshnessCandidate[]): Promise<Plan> {
    const { checkpoints, request, startedAt } = this.#generation
    const { localDate } = request.evidence
    const key = stageKey(this.#generation, 'freshness', ['batch-plan-v1', request.rebuild])
    const saved = await checkpoints.read(localDate, key)
    await assertCurrent(request)
    const planned = plannedSchema.safeParse(parseJson(saved?.prompt ?? '')).data ?? []
    const isPlanned = (candidate: FreshnessCandidate) =>
      planned.some(
        ({ meetingId, checkedAt }) =>
          meetingId === candidate.meetingId && checkedAt === candidate.checkedAt,
      )
    // A saved plan holds as long as each meeting asked for is in it with the same `checkedAt`;
    // meetings that have dropped out don't matter. One new meeting or a moved `checkedAt` makes a
    // new plan that ends at this start.
    if (saved?.freshnessThrough && candidates.every(isPlanned)) {
      return { candidates: planned, through: saved.freshnessThrough }
    }
    // The candidates travel as JSON in `prompt`, where the next turn reads them back through
    // `plannedSchema`.
    await checkpoints.write({
      key,
      localDate,
      stage: 'freshness',
      phase: 'plan',
      freshnessThrough: startedAt,
      sourceCheckedAt: startedAt,
      updatedAt: startedAt,
      sourceRunId: crypto.randomUUID(),
      prompt: JSON.stringify(candidates),
      assistantText: '',
      sources: [],
      calendarReadObserved: false,
      mailReadConnectorIds: [],
    })
    return { candidates: [...candidates], through: startedAt }
  }

  async #splitUnfinished(batch: FreshnessBatch) {
    const { checkpoints, request } = this.#generation
    // Stage and parts are the same as those `#ask` gives to `runPass`; change them together, or
    // unfinished batches won't be recognized.
    const key = stageKey(this.#generation, 'freshness', ['batch-v1', batch])
    const saved = await checkpoints.read(request.evidence.localDate, key)
    await assertCurrent(request)
    // Pieces of one meeting and one hour can't be split further: they come back as a single batch,
    // which is then run again as it is.
    const smaller = saved?.phase === 'resume' ? splitFreshnessBatch(batch) : []
    // A batch about to be split costs nothing yet, as its pieces are counted when their turn
    // comes. A completed one is free too.
    if (smaller.length <= 1 && saved?.phase !== 'complete') this.#countRun()
    return smaller
  }

  #countRun() {
    this.#runs += 1
    // The ninth batch that needs a run stops the check. An earlier real failure comes before a
    // continuation, which would otherwise cover it up.
    if (this.#runs > mostRuns) {
      if (this.#firstFailure) throw this.#firstFailure
      if (this.#generation.request.execution) throw new BriefingContinuation()
      throw outOfTime()
    }
    if (this.#generation.needs.clock.now().getTime() >= this.#deadlineAt) throw outOfTime()
  }

  async #check(batch: FreshnessBatch) {
    const { request } = this.#generation
    const about = { routineId: 'daily-briefing', briefingStage: 'freshness' } as const
    try {
      const { sources, result, isReceipt } = await this.#ask(batch)
      // All sources of the run go to each meeting it names, added to what other mailboxes or time
      // spans have brought.
      for (const meetingId of result.changedMeetingIds) {
        this.changed.set(meetingId, [...(this.changed.get(meetingId) ?? []), ...sources])
      }
      this.progress.completed += 1
      const outcome = isReceipt ? 'ready' : 'completed'
      const count = this.progress.completed
      diagnostics.emit('briefing.freshness-batch', { ...about, count, outcome })
    } catch (failure) {
      // This isn't recorded as a failed batch; it leaves the loop, though a failure from an
      // earlier batch takes its place.
      if (failure instanceof BriefingContinuation) throw this.#firstFailure ?? failure
      const outcome = request.signal.aborted ? 'cancelled' : 'failed'
      const count = this.progress.completed
      diagnostics.capture('briefing.freshness-batch', failure, { ...about, count, outcome })
      if (request.signal.aborted || endsGeneration(failure)) throw failure
      // Only the first failure is kept, and the loop moves on to the next batch.
      this.#firstFailure ??= failure
    }
  }

  async #ask(batch: FreshnessBatch) {
    const { access, observations } = this.#generation
    const { account } = batch
    const tools = toolsForMailbox(account, access.allowedConnectorTools)
    if (!tools.length) throw incomplete('An authorized mail source could not be checked.')
    const prompt = freshnessBatchPrompt(batch, tools)
    // Chosen here so that the sources captured during the run can be read under the same id
    // afterwards.
    const runId = crypto.randomUUID()
    const { answer, isReceipt } = await runPass(this.#generation, {
      stage: 'freshness',
      parts: ['batch-v1', batch],
      runId,
      prompt,
      deadlineAt: this.#deadlineAt,
      repairPrompt: (observed) => freshnessRepairPrompt(prompt, observed),
      access: { allowedConnectorTools: tools, externalAccounts: [account] },
      requiredCapabilities: ['email.search'],
      // Only the shape counts here; whether the ids belong to this batch is for `validated` to
      // say.
      isUsable: (given) => answerSchema.safeParse(given).success,
      validate: (given, observation) => validated(given, batch, observation),
      keep: 'receipt',
    })
    const { capturedSources: sources } = observations.read(runId)
    return { sources, result: answer as BriefingFreshnessResult, isReceipt }
  }
}

interface Plan {
  candidates: FreshnessCandidate[]
  through: string
}

const plannedSchema = z.array(
  z.object({
    meetingId: z.string(),
    title: z.string(),
    attendees: z.array(z.string()),
    checkedAt: z.string(),
  }),
)

const answerSchema = z.object({
  complete: z.boolean(),
  checkedAccountIds: z.array(z.string()),
  changedMeetingIds: z.array(z.string()),
})

/** A model's word that it has looked counts only when it really has read in that mailbox. */
function validated(
  answer: unknown,
  { account, candidates }: FreshnessBatch,
  { mailReadConnectorIds }: RunObservation,
) {
  const result = briefingFreshnessResultSchema.safeParse(answer).data
  const isOfAccount = result?.checkedAccountIds.every((id) => id === account.externalAccountId)
  const isListed = result?.changedMeetingIds.every((id) =>
    candidates.some(({ meetingId }) => meetingId === id),
  )
  // An empty list of ids passes both tests above, so the observed read is what shows that mail was
  // opened at all.
  const hasRead = mailReadConnectorIds.includes(mailConnectorOf(account))
  if (result && isOfAccount && isListed && hasRead) return result
  throw incomplete('The mail batch has incomplete coverage.')
}

function incomplete(message: string) {
  return new RoutineStageError('incomplete-coverage', message)
}

/**
 * Serves both limits, the number of runs and the deadline.
 */
function outOfTime() {
  return new RoutineStageError(
    'budget-reached',
    'Completed mail batches are kept for continuation.',
  )
}
