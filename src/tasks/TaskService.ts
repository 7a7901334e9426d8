/*
 * Reads the user's tasks from the document repository, sorts them into lists and makes changes to
 * single ones. The lists take one view of the day, filter the stored records with it and turn them
 * into what is shown. Changes read the record, check its state or kind, and save through one
 * method that hands the caller's expected revision to the repository. Their answers have one
 * shape: the task as shown, and whether the change can be undone. Settings and capture status are
 * small JSON files beside this, with defaults when they can't be read.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { readRecordFile } from '../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import { pageOf } from '../shared/pageOf.ts'
import { type CaptureStatus, captureStatusSchema } from '../shared/records/taskCapture.ts'
import {
  defaultObligationPreferences,
  type NewObligation,
  newObligationSchema,
  type Obligation,
  type ObligationLedgerQuery,
  type ObligationMutationResult,
  type ObligationPatch,
  type ObligationPreferences,
  type ObligationScope,
  obligationLedgerQuerySchema,
  obligationPatchSchema,
  obligationPreferencesSchema,
  type StoredObligation,
  type TodayObligations,
  taskScopeEnabled,
  type WeekObligations,
} from '../shared/records/tasks.ts'
import type { SavedTask, TaskDocumentRepository } from './documents/TaskDocumentRepository.ts'
import { cutCompleted, cutOpen } from './lists/cutTasks.ts'
import { findLedgerTasks } from './lists/findLedgerTasks.ts'
import { latestTasks } from './lists/latestTasks.ts'
import { linkEmailTasks } from './lists/linkEmailTasks.ts'
import { searchTasks } from './lists/searchTasks.ts'
import type { TaskDays } from './lists/TaskDays.ts'
import { todayTaskRevision } from './lists/todayTaskRevision.ts'
import type { TaskCandidateStore } from './suggestions/TaskCandidateStore.ts'

/**
 * What the service works with; it keeps no tasks of its own, so the lists ask the repository anew
 * at each call.
 */
interface Needs {
  workspace: string
  documents: TaskDocumentRepository
  candidates: TaskCandidateStore
  days: TaskDays
}

/** `today`: only what belongs to this day. */
type TaskRange = 'full' | 'today'

/** The user's tasks: their lists, and every change of a single one. */
export class TaskService {
  #needs: Needs
  #folder: string

  constructor(needs: Needs) {
    this.#needs = needs
    this.#folder = join(needs.workspace, '.tav', 'obligations')
  }

  // Lists.

  async today({ includeReviewCount = true } = {}): Promise<TodayObligations> {
    const { documents, candidates, days } = this.#needs
    // Taken once, so that the filters, the items shown and refreshedAt speak of the same moment
    // even if midnight passes while the tasks are read.
    const today = days.today()
    const tasks = await documents.list()
    const open = tasks.filter((task) => task.state === 'open' && today.includes(task))
    // A done task needs its closing time here; complete sets both in one change, and reopen clears
    // the time again.
    const completed = tasks.filter(
      (task) => task.state === 'done' && today.isNow(task.closedAt!) && today.includes(task),
    )
    // Callers that need just the tasks can spare reading the suggestions; reviewCount is then 0,
    // which doesn't mean that none wait.
    const suggestions = includeReviewCount ? await candidates.all() : []
    return {
      localDate: today.localDate,
      open: cutOpen(open, 1000).map(today.show),
      completed: cutCompleted(completed, 1000).map(today.show),
      reviewCount: suggestions.filter(({ draft }) => today.concerns(draft)).length,
      refreshedAt: today.now,
    }
  }

  /**
   * Every task, whatever its date: whoever shows them sorts them into days. Of those done before this
   * week, thousands would come after some years, so only the last ones do.
   */
  async week(): Promise<WeekObligations> {
    const { documents, days } = this.#needs
    const { localDate, weekStart, now, show } = days.today()
    const tasks = await documents.list()
    const open = tasks.filter(({ state }) => state === 'open')
    const done = tasks.filter(({ state }) => state === 'done')
    // Compared as they stand, so closedAt and weekStart must sort in order of time.
    const doneThisWeek = done.filter(({ closedAt }) => closedAt! >= weekStart).length
    // The limit for done tasks leaves room for 100 from before this week: with 30 done this week
    // it is 130, with 4950 it stops at 5000.
    return {
      weekStart,
      localDate,
      open: cutOpen(open, 5000).map(show),
      completed: cutCompleted(done, Math.min(doneThisWeek + 100, 5000)).map(show),
      refreshedAt: now,
    }
  }

  /** A page of the open tasks that match. */
  async ledger(request: Partial<ObligationLedgerQuery> = {}) {
    // Fills the partial request up to a whole query, and raises when a value doesn't fit.
    const query = obligationLedgerQuerySchema.parse(request)
    const tasks = await this.#needs.documents.list()
    const page = pageOf(findLedgerTasks(tasks, query), query.cursor, query.limit)
    // Matching comes before paging, and only the tasks of this page are turned into what is shown.
    return { ...page, items: page.items.map(this.#needs.days.today().show) }
  }

  async get(obligationId: string) {
    return this.#show(await this.#needs.documents.read(obligationId))
  }

  /** A source with its words. */
  async evidence(obligationId: string, sourceId: string) {
    const { sources } = await this.#needs.documents.read(obligationId)
    const source = sources.find((source) => source.sourceId === sourceId)
    if (source) return source
    // A task that exists but lacks this source ends here; the details name both ids.
    throw new ProductError('not-found', 'Task source not found', { obligationId, sourceId })
  }

  /** Another one whenever something changes in today's open tasks. */
  async todayEvidenceRevision() {
    const { documents, days } = this.#needs
    const { localDate, includes } = days.today()
    const tasks = await documents.list()
    // The same condition as for the open tasks in today(); the two must change together, or the
    // revision no longer fits the view.
    const open = tasks.filter((task) => task.state === 'open' && includes(task))
    return todayTaskRevision(localDate, open)
  }

  /** Up to 20 tasks that hold all words of the query, those changed last first. */
  async searchForConversation(
    query: string,
    range: TaskRange,
    isWanted: (task: StoredObligation) => boolean = () => true,
  ) {
    const { documents } = this.#needs
    // Unwanted tasks are dropped before the search, so they take none of the 20 places.
    const found = searchTasks((await documents.list()).filter(isWanted), query)
    const latest = (tasks: StoredObligation[]) =>
      latestTasks(tasks, 20, ({ updatedAt }) => updatedAt)
    if (range === 'full') return latest(found)
    // Goes by the ids in today's view, which include the tasks done today. Cutting to 20 comes
    // last, or newer tasks from other days could push today's out.
    const { open, completed } = await this.today({ includeReviewCount: false })
    const shown = new Set([...open, ...completed].map(({ obligationId }) => obligationId))
    return latest(found.filter(({ obligationId }) => shown.has(obligationId)))
  }

  /** By the ids of mail threads: the tasks and suggestions that come from them. */
  async emailTaskLinks(itemIds: string[], range: TaskRange) {
    const { documents, candidates, days } = this.#needs
    const [tasks, suggestions] = await Promise.all([documents.list(), candidates.all()])
    if (range === 'full') return linkEmailTasks(itemIds, tasks, suggestions)
    // Both functions are taken off the day and passed around alone, so they must work without it
    // as their this.
    const { includes, concerns } = days.today()
    return linkEmailTasks(
      itemIds,
      tasks.filter(includes),
      suggestions.filter(({ draft }) => concerns(draft)),
    )
  }

  // Changes.

  async create(input: NewObligation) {
    // Checked before the settings are read, since the scope that they are asked about comes from
    // the checked fields.
    const fields = newObligationSchema.parse(input)
    await this.#assertWanted(fields.scope)
    const now = this.#needs.days.now()
    const obligationId = randomUUID()
    // Later entries win: the user's fields go over the common ones, while origin, committedAt and
    // sources go over both. The new id is part of the fingerprint, so the same text entered twice
    // gives two fingerprints, and dismissing one task doesn't suppress the other's source.
    return this.#answer(
      await this.#needs.documents.create({
        ...newTask(obligationId, now),
        ...fields,
        origin: 'user_added',
        committedAt: now,
        sources: [
          {
            sourceId: randomUUID(),
            kind: 'user-entry',
            occurredAt: now,
            quote: fields.text,
            label: 'Added by you',
            fingerprint: sha256Hex(`user-entry\n${obligationId}\n${fields.text}`),
            connectorId: null,
            providerId: null,
            providerItemId: null,
            documentId: null,
            documentRevision: null,
          },
        ],
      }),
    )
  }

  async update(obligationId: string, expectedRevision: string, change: ObligationPatch) {
    const task = await this.#needs.documents.read(obligationId)
    const patch = obligationPatchSchema.parse(change)
    // Asks only when the kind changes, so a task of a kind that was turned off later can still be
    // edited.
    if (patch.scope && patch.scope !== task.scope) await this.#assertWanted(patch.scope)
    return this.#save(task, expectedRevision, patch)
  }

  async complete(obligationId: string, expectedRevision: string) {
    const task = await this.#needs.documents.read(obligationId)
    // The state is checked before the revision, so a task that is already done is refused for that
    // reason even if the revision is old as well.
    assertOpen(task, 'Only an open task can be completed')
    const closedAt = this.#needs.days.now()
    return this.#save(task, expectedRevision, { state: 'done', closedAt, dismissedAt: null })
  }

  async reopen(obligationId: string, expectedRevision: string) {
    const task = await this.#needs.documents.read(obligationId)
    // Reopening an open task succeeds without comparing the revision and without saving, so a
    // repeated call does no harm.
    if (task.state === 'open') return this.#answer({ task, undoToken: null })
    // Clears both times, as the task may have been done or dismissed before.
    const open = { state: 'open', closedAt: null, dismissedAt: null } as const
    return this.#save(task, expectedRevision, open)
  }

  /** Also keeps its sources from becoming a task again. */
  dismiss(obligationId: string, expectedRevision: string) {
    const { documents, candidates, days } = this.#needs
    // Reading, saving and suppressing belong to one write. The save calls the repository again
    // from within, so withWrite has to allow that.
    return documents.withWrite(async () => {
      const task = await documents.read(obligationId)
      assertOpen(task, 'Only an open task can be dismissed')
      const dismissedAt = days.now()
      const state = { state: 'dismissed', closedAt: null, dismissedAt } as const
      // Must come before the suppression: if the revision is refused, the error leaves here and
      // the sources stay as they were.
      const result = await this.#save(task, expectedRevision, state)
      const fingerprints = task.sources.map(({ fingerprint }) => fingerprint)
      await candidates.suppressObligation(obligationId, fingerprints, dismissedAt)
      return result
    })
  }

  // Settings and status.

  /** Which kinds of tasks the user wants. Without a file that can be read, all. */
  async preferences(): Promise<ObligationPreferences> {
    const file = this.#file('preferences')
    // A missing file and a damaged one are treated alike: the error is dropped and the defaults
    // step in. They are copied, so that a caller who changes the answer doesn't change the shared
    // object.
    const saved = await readRecordFile(file, obligationPreferencesSchema).catch(() => undefined)
    return saved ?? { ...defaultObligationPreferences }
  }

  async updatePreferences(preferences: ObligationPreferences) {
    // Settings that don't fit raise before the file is touched.
    const saved = obligationPreferencesSchema.parse(preferences)
    await writeJsonAtomically(this.#file('preferences'), saved)
    return saved
  }

  /** What task capture has saved of itself, for as long as it isn't there to ask. */
  async captureStatus(): Promise<CaptureStatus> {
    const file = this.#file('capture-status')
    // Falls back like the preferences, here to a capture that is idle and hasn't run yet.
    const saved = await readRecordFile(file, captureStatusSchema).catch(() => undefined)
    return (
      saved ?? {
        phase: 'idle',
        backfill: 'pending',
        lastAttemptedAt: null,
        lastSucceededAt: null,
        message: null,
      }
    )
  }

  #file(name: string) {
    return join(this.#folder, `${name}.json`)
  }

  /**
   * Reads the settings anew at each call, so a change to them counts from the next task on.
   */
  async #assertWanted(scope: ObligationScope) {
    if (taskScopeEnabled(await this.preferences(), scope)) return
    throw new ProductError('policy-blocked', 'This task type is turned off in Settings')
  }

  /**
   * Leaves out the revision and path of the stored record, since they belong to the file and not
   * to the task. What is passed on is the revision that the caller saw, not the one just read;
   * otherwise a change made in between would go unnoticed.
   */
  async #save(
    { revision: _, relativePath: __, ...task }: StoredObligation,
    expectedRevision: string,
    change: Partial<Obligation>,
  ) {
    // The change goes over the old fields, and updatedAt goes over both.
    const changed = { ...task, ...change, updatedAt: this.#needs.days.now() }
    const { documents } = this.#needs
    return this.#answer(await documents.update(task.obligationId, expectedRevision, changed))
  }

  /**
   * Tells whether there is an undo token, but keeps the token itself back.
   */
  #answer({ task, undoToken }: SavedTask): ObligationMutationResult {
    return { obligation: this.#show(task), undoAvailable: undoToken !== null }
  }

  /**
   * Takes the day anew, so an answer given after midnight is shown by the new date.
   */
  #show(task: StoredObligation) {
    return this.#needs.days.today().show(task)
  }
}

/** What every new task has in common. */
export function newTask(obligationId: string, now: string) {
  // Both times are null because the task is open; the constant types let callers spread this into
  // a record.
  return {
    schemaVersion: 1,
    recordRole: 'obligation',
    obligationId,
    state: 'open',
    noticedAt: now,
    updatedAt: now,
    closedAt: null,
    dismissedAt: null,
  } as const
}

/**
 * Raises a conflict for done and dismissed tasks alike; the caller's message says what was tried.
 */
function assertOpen({ state }: StoredObligation, message: string) {
  if (state !== 'open') throw new ProductError('conflict', message)
}
