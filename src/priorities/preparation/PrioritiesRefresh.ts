/*
 * Turns the user's own statements and the collected evidence into a saved picture of priorities,
 * one page of sources at a time. `pending` only tells whether a refresh is due, while `refresh`
 * does the work under a deadline and in a queue. Each pass digests its inputs, asks the analysis
 * if they differ from the saved ones, collects again to see that nothing has moved, and only then
 * writes inside `note.change`. Passes go on until one gives usable priorities, the pages end or
 * the limit is reached. The offset in the note lets another turn go on from there.
 */
import { randomUUID } from 'node:crypto'
import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { ProductError, SupportingMemoryChangedError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RunConfiguration, RunProfile } from '../../shared/records/runProfiles.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import {
  type PictureEvidence,
  type Priority,
  type PriorityGrounding,
  type WorkingPicture,
  WorkingPictureContinuation,
  type WorkingPictureDraft,
} from '../../shared/records/workingPicture.ts'
import { usablePriorities } from '../../shared/setup/usablePriorities.ts'
import type {
  Collection,
  PrioritiesEvidenceCollector,
} from '../evidence/PrioritiesEvidenceCollector.ts'
import type { PictureNote } from '../PictureNote.ts'
import { digestOfOwn } from '../prioritiesCheck.ts'
import { isUsers, userEvidence } from '../priorityTexts.ts'
import { mostPriorities, type WorkingPictureService } from '../WorkingPictureService.ts'
import { PrioritiesAnalysis } from './PrioritiesAnalysis.ts'
import type { PrioritiesGenerator } from './PrioritiesGenerator.ts'
import { runProfileKey } from './runProfileKey.ts'

interface Needs {
  note: PictureNote
  picture: Pick<WorkingPictureService, 'isHeld' | 'initialize'>
  evidence: Pick<PrioritiesEvidenceCollector, 'collect' | 'taskRevision'>
  generator: Pick<PrioritiesGenerator, 'generate'>
  /** The user's date, and where the user is. */
  today(): string
  timezone(): string
}

export interface RefreshOptions {
  runProfile: RunProfile
  execution: RoutineExecutionContext
  /** What was really used for a run. */
  onConfiguration(configuration: RunConfiguration): void
}

const longestMs = 600_000
const maximumPriorityPasses = 12
const mostResults = 20

const nothingKnown: WorkingPictureDraft = {
  summary: '',
  priorities: [],
  missingContext: 'What is one concrete outcome you need to achieve this week?',
}

interface Refreshed {
  picture: WorkingPicture
  /** The user's own priorities just before it was saved, as a digest. */
  own: string
}

/** Prepares the priorities from what has come in, and asks the AI only when something has changed. */
export class PrioritiesRefresh {
  #needs: Needs
  #analysis: PrioritiesAnalysis
  #queue = new KeyedSerialQueue()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#analysis = new PrioritiesAnalysis(needs.generator)
  }

  /** Names the state of things for which they are due by themselves; null when they aren't. */
  async pending() {
    const { note, picture, evidence, today, timezone } = this.#needs
    if (picture.isHeld) return null
    const before = await note.read()
    if (!before) return null
    const taskRevision = await evidence.taskRevision()
    // The revision is compared with the saved one and goes into the digest below, so a value that
    // is no digest stops here. Null passes.
    if (taskRevision !== null && !hexDigestSchema.safeParse(taskRevision).success) {
      throw new ProductError('validation-failed', 'Saved task evidence could not be verified.')
    }
    // The note is read again because it may have changed during the wait for the task revision. A
    // different revision gives null, which leaves the decision to a later call.
    const saved = await note.read()
    if (picture.isHeld || saved?.revision !== before.revision) return null
    // Without a task revision, tasks alone make nothing due; only `stale` can.
    const areTasksKnown = taskRevision === null || taskRevision === saved.taskEvidenceRevision
    if (!saved.stale && areTasksKnown) return null
    // The same state gives the same name however often it is asked for, while another date,
    // timezone, input or task revision gives a new one.
    const state = [today(), timezone(), saved.inputRevision, taskRevision]
    return sha256Hex(JSON.stringify(['priorities-evidence-v1', ...state]))
  }

  /** One at a time. Throws `WorkingPictureContinuation` when the rest needs another turn. */
  refresh(signal: AbortSignal, given: RefreshOptions): Promise<Refreshed> {
    const { execution } = given
    // Whichever comes first counts: with a run that ends in four minutes, the stage gets four and
    // not the full ten.
    const deadlineAt = Math.min(execution.now().getTime() + longestMs, execution.deadlineAt)
    const options = { ...given, execution: { ...execution, deadlineAt } }
    return runRoutineStage({
      signal,
      stage: 'classification',
      failureLog: 'caller',
      timeoutMs: timeLeft(options.execution),
      // The constant key makes all refreshes of this instance wait for each other. A second one
      // therefore reads the note after the first has saved, and needn't ask again when its inputs
      // are the same.
      work: (stop) => this.#queue.run('refresh', () => this.#refresh(options, stop)),
    })
  }

  async #refresh(options: RefreshOptions, signal: AbortSignal) {
    const { note, picture: service } = this.#needs
    signal.throwIfAborted()
    try {
      // Without a picture they are prepared only when the user asks for it.
      const before = await service.initialize()
      // Goes on after the last saved page. When there is no next page, the last one is read again,
      // so a note with `sourceOffset` 24 and no next offset starts at 24.
      let offset = before.nextSourceOffset ?? before.sourceOffset ?? 0
      for (let passes = 1; ; passes++) {
        const { next, ...refreshed } = await this.#pass(offset, options, signal)
        const { picture } = refreshed
        // The first page with usable priorities ends the loop, even when further pages are left.
        if (next === null || usablePriorities(picture).length) return refreshed
        // This comes after the pass has saved its page, so no work is lost. With two sources on a
        // page, twelve passes cover offsets 0 to 22 and the next turn starts at 24.
        if (passes === maximumPriorityPasses) throw new WorkingPictureContinuation(picture)
        offset = next
      }
    } catch (failure) {
      if (!(failure instanceof SupportingMemoryChangedError)) throw failure
      // A cancelled run must fail as cancelled and not ask for another turn.
      signal.throwIfAborted()
      throw new WorkingPictureContinuation(await note.require())
    }
  }

  /** With one page of the chosen sources, and all else that has come in. */
  async #pass(sourceOffset: number, options: RefreshOptions, signal: AbortSignal) {
    const { note, picture: service, evidence: collector, today, timezone } = this.#needs
    const picture = await note.require()
    let own = digestOfOwn(picture)
    // A held picture is left alone unless it is stale. The null for `next` also ends the loop in
    // `#refresh`.
    if (service.isHeld && !picture.stale) return { picture, own, next: null }
    const place = { localDate: today(), timezone: timezone() }
    const collected = await collector.collect({ sourceOffset })
    signal.throwIfAborted()
    const { revision, taskRevision, nextSourceOffset: next } = collected
    // The offset must grow, or the loop would read the same page again: after offset 4, a next
    // offset of 4 is refused.
    if (next !== null && !(Number.isSafeInteger(next) && next > sourceOffset)) {
      const message = 'The priorities source review did not advance.'
      throw new ProductError('validation-failed', message)
    }
    // Everything that should lead to a new analysis belongs in here. The two offsets give each
    // page its own digest, and the profile key makes another model count as a change. The user's
    // priorities are not included, so a change to them has to show through `stale`.
    const inputRevision = sha256Hex(
      JSON.stringify([
        place.localDate,
        place.timezone,
        picture.responsibilities,
        revision,
        taskRevision,
        sourceOffset,
        next,
        runProfileKey(options.runProfile),
      ]),
    )
    // `next` is still returned, so an unchanged page without usable priorities leads on to the
    // following one.
    if (!picture.stale && picture.inputRevision === inputRevision) return { picture, own, next }

    // A user who has stated nothing gives an empty text, which is dropped here. If no source has
    // text either, the list is empty and the fixed question is used without asking the AI.
    const evidence = [userEvidence(picture), ...collected.evidence].filter(({ text }) =>
      text.trim(),
    )
    const draft = evidence.length
      ? await this.#analysis.analyse(
          { ...options, ...place, picture, inputRevision, evidence },
          signal,
        )
      : nothingKnown
    // The analysis takes time, so the evidence is collected once more. A draft made from evidence
    // that has changed since is thrown away.
    const again = await collector.collect({ sourceOffset, before: collected })
    signal.throwIfAborted()
    if (again.revision !== revision || again.taskRevision !== taskRevision)
      throw new WorkingPictureContinuation(await note.require())

    const saved = await note.change(async (latest) => {
      await options.execution.commitGuard.assertCurrent()
      signal.throwIfAborted()
      if (service.isHeld && !latest.stale) return latest
      // A draft belongs to the day it was made for: one begun at 23:58 and ready at 00:03 is not
      // saved, and neither is one from before the user's own edit.
      const isMoved = place.localDate !== today() || place.timezone !== timezone()
      if (latest.revision !== picture.revision || isMoved)
        throw new WorkingPictureContinuation(latest)
      // Taken from the very record that is being replaced, since the completion check compares
      // this digest with what was saved.
      own = digestOfOwn(latest)
      const inputs = { inputRevision, sourceOffset, localDate: place.localDate }
      return { ...prepared(latest, draft, evidence, collected), ...inputs }
    })
    return { picture: saved, own, next }
  }
}

/** What the user has stated comes first, and stays as it is. */
function prepared(
  latest: WorkingPicture,
  draft: WorkingPictureDraft,
  evidence: PictureEvidence[],
  collected: Collection,
): WorkingPicture {
  const { taskRevision, nextSourceOffset, results } = collected
  const own = latest.priorities.filter(isUsers)
  // Titles are compared without regard to case, so the user's "two" keeps out a finding called
  // "Two".
  const titles = new Set(own.map(({ title }) => title.toLowerCase()))
  const ids = new Set(own.map(({ id }) => id))
  const found = draft.priorities
    .filter(({ id, title }) => !titles.has(title.toLowerCase()) && !ids.has(id))
    .map((priority): Priority => ({ ...priority, origin: 'inferred', pinned: false }))
  // Adding the new titles lets a new finding replace an earlier one of the same name.
  for (const { title } of found) titles.add(title.toLowerCase())
  const waiting = unseenFindings(latest, evidence, collected).filter(
    ({ title }) => !titles.has(title.toLowerCase()),
  )
  // The order decides who loses a place: with a limit of three, one of the user's and two new
  // findings leave no room for one that is waiting.
  const priorities = [...own, ...withOwnIds([...found, ...waiting])].slice(0, mostPriorities)
  // Without anything new, what was understood before still explains them.
  const { summary, missingContext } = waiting.length && !draft.summary ? latest : draft
  // Fields not named here, such as the responsibilities, stay as they were. Evidence is saved
  // without its text, and the sources of kept findings come first, so a cut at 100 falls on the
  // others.
  return {
    ...latest,
    summary,
    missingContext,
    nextSourceOffset,
    taskEvidenceRevision: taskRevision,
    priorities,
    evidence: [
      ...quotedBefore(priorities, latest, evidence),
      ...evidence.map(({ text, ...item }) => item),
    ].slice(0, 100),
    results: results.slice(0, mostResults),
    stale: false,
  }
}

/** A model may give two of them the same id. */
function withOwnIds(priorities: Priority[]) {
  // The first one keeps its id: a, a, b becomes a, a new UUID, b.
  const known = new Set<string>()
  return priorities.map((priority) => {
    const id = known.has(priority.id) ? randomUUID() : priority.id
    known.add(id)
    return { ...priority, id }
  })
}

/**
 * Earlier findings that the model could not judge again, since what they rest on hasn't been read
 * yet or can't be. They stay until that is known to be another.
 */
function unseenFindings(
  { priorities, evidence: before }: WorkingPicture,
  current: PictureEvidence[],
  { outdated, unreadable }: Collection,
) {
  const seen = new Set(current.map(({ id }) => id))
  // The current items come last, so they win over outdated ones with the same id.
  const saved = new Map([...outdated, ...current].map((item) => [item.id, item]))
  const known = new Map(before.map((item) => [item.id, item]))
  // A source that wasn't collected counts as unchanged only while its kind is unreadable. One that
  // was collected must have the same revision and still contain the quote.
  const holds = ({ evidenceId, quote }: PriorityGrounding) => {
    const [earlier, item] = [known.get(evidenceId), saved.get(evidenceId)]
    if (!earlier) return false
    if (!item) return unreadable.includes(earlier.kind)
    return item.revision === earlier.revision && item.text.includes(quote)
  }
  // A finding whose sources were all read this time has been judged again, so it is gone unless
  // the model repeated it. One without grounding is never kept.
  return priorities.filter(
    (priority) =>
      !isUsers(priority) &&
      priority.grounding?.some(({ evidenceId }) => !seen.has(evidenceId)) &&
      priority.grounding.every(holds),
  )
}

/** The sources of what stays from before: its quotes stay, so their names do, too. */
function quotedBefore(
  priorities: Priority[],
  { evidence }: WorkingPicture,
  current: PictureEvidence[],
) {
  const quoted = new Set(
    priorities.flatMap(({ grounding = [] }) => grounding.map((one) => one.evidenceId)),
  )
  // A source that is in the current evidence is left out here, or it would be listed twice.
  const known = new Set(current.map(({ id }) => id))
  return evidence.filter(({ id }) => quoted.has(id) && !known.has(id))
}
