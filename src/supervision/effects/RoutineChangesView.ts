import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { verifyCheckpointProof } from '../../shared/node/supervision/checkpointProofs.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { RoutineEffect } from '../../shared/node/supervision/workEffects.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  checkpointProofReferenceSchema,
  type StepReceipt,
} from '../../shared/records/routineProgress.ts'
import type {
  RoutineActivityPage,
  RoutineActivityQuery,
} from '../../shared/records/routineStorage.ts'
import { type RoutineId, routineIdSchema } from '../../shared/records/routines.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { rootWorks } from '../turn/runWorks.ts'
import { SignedTokens } from './SignedTokens.ts'

interface Needs {
  workspaceId: string
  store: RoutineStore
  memory: Pick<MemoryRepository, 'verifyMutation' | 'withWrite' | 'withMutationJournal' | 'undo'>
  /** Fails while nothing may be undone, as during a backup. */
  assertMayUndo(): void
}

/** One routine of a run, as it was when a page was made. */
interface Activity {
  run: RoutineOccurrence
  routineId: RoutineId
  work: WorkRecord | undefined
  receipts: StepReceipt[]
  /** Changes with the run or its work: whatever was given out before is of no use then. */
  anchor: string
}

type Item = RoutineActivityPage['items'][number]
type Part = Pick<RoutineActivityPage, 'items'> & { next: Position | null }

const positionSchema = z.object({
  /** The receipt of a batch. */
  index: countSchema.default(0),
  /** What an earlier turn has proved of it, shown in place of the receipt itself. */
  reference: checkpointProofReferenceSchema.nullable().default(null),
  /** Where the store goes on. */
  after: countSchema.default(0),
})
type Position = z.input<typeof positionSchema>

const cursorSchema = z.object({ anchor: z.string(), stream: z.string(), position: positionSchema })

const undoSchema = z.object({
  occurrenceId: z.string(),
  routineId: routineIdSchema,
  anchor: z.string(),
  /** Null: the change itself. Otherwise the attempt that has taken it back, which is undone. */
  attempt: countSchema.nullable(),
  sequence: countSchema,
})

const pageSize = 20

/** Shows what a run has done, and undoes single changes of it as long as nothing else changed since. */
export class RoutineChangesView {
  #needs: Needs
  #tokens = new SignedTokens()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async page({
    occurrenceId,
    routineId,
    stream = 'batches',
    cursor,
  }: RoutineActivityQuery): Promise<RoutineActivityPage> {
    const activity = await this.#read(occurrenceId, routineId)
    const { run, work, receipts, anchor } = activity
    const known = cursor === undefined ? undefined : this.#tokens.read(cursor, cursorSchema)
    const isCurrent = known?.anchor === anchor && known.stream === stream
    if (cursor !== undefined && !isCurrent) throw changed()
    const position = known?.position ?? positionSchema.parse({})

    const rollbacks = work && (await this.#rollbacks(work, 0, 1))
    const { items, next } =
      stream === 'batches'
        ? await this.#batches(activity, position)
        : stream === 'changes'
          ? await this.#changes(activity, position)
          : await this.#recovery(activity, position)
    // A page of two states would offer to undo what is no longer so.
    if ((await this.#read(occurrenceId, routineId)).anchor !== anchor) throw changed()
    return {
      routines: run.routineIds,
      routineId: activity.routineId,
      hasRecovery: !!rollbacks?.records.length,
      counts: {
        batches: receipts.reduce((sum, { priorProof }) => sum + 1 + (priorProof?.pages ?? 0), 0),
        changes: work?.effectSummary.count ?? 0,
        recovery: Number(work?.checkpoint.rollbackReceiptCount ?? 0),
      },
      items,
      nextCursor: next && this.#tokens.write({ anchor, stream, position: next }),
    }
  }

  async undo(token: string) {
    const { memory, assertMayUndo } = this.#needs
    assertMayUndo()
    const target = this.#tokens.read(token, undoSchema)
    if (!target) throw changed()
    const readCurrent = async () => {
      assertMayUndo()
      const activity = await this.#read(target.occurrenceId, target.routineId)
      if (activity.anchor !== target.anchor || !activity.work) throw changed()
      return activity.work
    }
    const assertCurrent = async () => void (await readCurrent())
    await memory.withWrite(async () => {
      const { mutation } = await this.#findUndoable(await readCurrent(), target)
      // It is the user's change: the run has none of it.
      const journal = { assertCurrent, prepare: assertCurrent, committed() {} }
      await memory.withMutationJournal(journal, () => memory.undo(mutation.undoToken!))
    })
  }

  async #read(occurrenceId: string, wanted?: RoutineId): Promise<Activity> {
    const { store, workspaceId } = this.#needs
    const run = await store.occurrence(occurrenceId)
    const routineId = wanted ?? run?.routineIds[0]
    if (run?.workspaceId !== workspaceId || !routineId || !run.routineIds.includes(routineId)) {
      throw new ProductError('not-found', 'This routine history is unavailable.')
    }
    const works = rootWorks(await store.workForOccurrence(workspaceId, occurrenceId))
    const work = works.find((root) => root.routineId === routineId)
    const receipts = run.stepReceipts.filter(
      ({ stepId }) => routineOfStep(run, stepId) === routineId,
    )
    const { id = null, generation = null, revision = null } = work ?? {}
    const anchor = recordDigest([occurrenceId, routineId, id, generation, revision, receipts])
    return { run, routineId, work, receipts, anchor }
  }

  /** One at a time: a receipt, or what an earlier turn has proved of the same step. */
  async #batches({ receipts, work }: Activity, position: z.output<typeof positionSchema>) {
    const { index, reference } = position
    const latest = receipts[index]
    if (!latest) return { items: [], next: null }
    const receipt =
      reference && work
        ? verifyCheckpointProof(
            await this.#needs.store.readReceiptProof(reference.id),
            reference,
            work,
            latest.stepId,
          )
        : latest
    const { title, summary, completedAt, outcome, priorProof } = receipt
    const item: Item = {
      id: reference?.id ?? recordDigest(receipt),
      ...{ title, detail: summary, occurredAt: completedAt },
      status: outcome === 'completed' ? 'Saved batch' : outcome,
      undo: null,
    }
    const isLast = !priorProof && index + 1 === receipts.length
    const next = priorProof ? { index, reference: priorProof } : { index: index + 1 }
    return { items: [item], next: isLast ? null : next }
  }

  async #changes(activity: Activity, { after }: Position): Promise<Part> {
    const { work } = activity
    if (!work) return { items: [], next: null }
    const { records, next } = await this.#needs.store.effectPage({
      ...readerOf(work),
      after: after || work.effectSummary.count + 1,
      reverse: true,
      limit: pageSize,
    })
    const items: Item[] = []
    for (const { effect, retainUndo, sequence } of records) {
      const isKept = retainUndo && isMade(effect)
      items.push(await this.#show(activity, effect, { isKept, sequence, attempt: null }))
    }
    return { items, next: next === null ? null : { after: next } }
  }

  async #recovery(activity: Activity, { after }: Position): Promise<Part> {
    const { work } = activity
    if (!work) return { items: [], next: null }
    const { records, next } = await this.#rollbacks(work, after, pageSize)
    const items: Item[] = []
    for (const { value } of records) {
      const { effect, sequence, attempt, status } = value
      const isKept = status === 'verified'
      items.push(await this.#show(activity, effect, { isKept, sequence, attempt }))
    }
    return { items, next: next === null ? null : { after: next } }
  }

  #rollbacks(work: WorkRecord, after = 0, limit: number) {
    const { store } = this.#needs
    return store.effectRollbackPage({ ...readerOf(work), after, reverse: true, limit })
  }

  async #show(
    { run, routineId, work, anchor }: Activity,
    { operation, beforePath, afterPath, mutation, phase }: RoutineEffect,
    place: { isKept: boolean; sequence: number; attempt: number | null },
  ): Promise<Item> {
    const { isKept, sequence, attempt } = place
    const isOver = work !== undefined && hasEndedWell(work)
    const verdict =
      isOver && isKept && mutation.undoToken
        ? await this.#needs.memory.verifyMutation(mutation)
        : undefined
    const { occurrenceId } = run
    const otherwise = isKept
      ? 'No longer current'
      : phase === 'prepared'
        ? 'Not confirmed'
        : 'Reverted or superseded'
    return {
      id: mutation.mutationId,
      title: `${labels[operation]} ${afterPath ?? beforePath ?? 'memory'}`,
      detail: operation === 'move' ? `From ${beforePath ?? 'memory'}` : '',
      occurredAt: mutation.occurredAt,
      status: verdict ? (verdicts[verdict] ?? otherwise) : isOver ? otherwise : 'Run unfinished',
      undo:
        verdict === 'verified'
          ? this.#tokens.write({ occurrenceId, routineId, anchor, sequence, attempt })
          : null,
    }
  }

  async #findUndoable(work: WorkRecord, { sequence, attempt }: z.output<typeof undoSchema>) {
    const { store, memory } = this.#needs
    const effect =
      attempt === null
        ? await this.#findChange(work, sequence)
        : await store
            .effectRollback({ ...readerOf(work), sequence })
            .then((rollback) =>
              rollback?.attempt === attempt && rollback.status === 'verified'
                ? rollback.effect
                : undefined,
            )
    const isUndoable =
      hasEndedWell(work) &&
      effect?.mutation.undoToken &&
      (await memory.verifyMutation(effect.mutation)) === 'verified'
    if (!effect || !isUndoable) throw changed()
    return effect
  }

  async #findChange(work: WorkRecord, sequence: number) {
    const query = { ...readerOf(work), after: sequence - 1, limit: 1 }
    const [intent] = (await this.#needs.store.effectPage(query)).records
    return intent?.sequence === sequence && intent.retainUndo && isMade(intent.effect)
      ? intent.effect
      : undefined
  }
}

const labels: Record<RoutineEffect['operation'], string> = {
  create: 'Created',
  write: 'Updated',
  move: 'Moved',
  trash: 'Moved to Trash',
}

const verdicts: Partial<Record<'verified' | 'superseded' | 'uncertain', string>> = {
  verified: 'Current',
  uncertain: 'Evidence unavailable',
}

/** Whether nothing works on a run any more, or will take its changes back. */
function hasEndedWell({ state }: WorkRecord) {
  return state === 'complete' || state === 'superseded'
}

function isMade({ phase }: RoutineEffect) {
  return phase === 'committed' || phase === 'reconciled'
}

function readerOf({ id, generation, revision }: WorkRecord) {
  return { workId: id, generation, revision }
}

function changed() {
  return new ProductError('conflict', 'This history changed. Open it again to refresh.')
}
