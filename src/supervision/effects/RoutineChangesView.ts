/*
 * Pages through the activity of a run and undoes single changes on request. Both directions rest
 * on an anchor that readActivity derives from the stored state: cursors and undo tokens carry it,
 * and one whose anchor no longer matches is refused. A page therefore hands out tokens that undo
 * later reads back, checks against the state of that moment and turns into the memory's own undo
 * token. Conflicts from below reach the user as one message asking to open the history again.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type {
  RoutineActivityPage,
  RoutineActivityQuery,
} from '../../shared/records/routineStorage.ts'
import { routineIdSchema } from '../../shared/records/routines.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import {
  type ChangePlace,
  listBatches,
  listChanges,
  listRollbacks,
  positionSchema,
} from './listActivity.ts'
import { isKept, isLeftToUser, readActivity } from './RunActivity.ts'
import { readerOf } from './readEffects.ts'
import { SignedTokens } from './SignedTokens.ts'

interface Needs {
  workspaceId: string
  store: RoutineStore
  memory: Pick<MemoryRepository, 'verifyMutation' | 'withWrite' | 'withMutationJournal' | 'undo'>
  /** Fails while nothing may be undone, as during a backup. */
  assertMayUndo(): void
}

/**
 * A position only makes sense within its own stream, so the stream is stored and compared too.
 */
const cursorSchema = z.object({ anchor: z.string(), stream: z.string(), position: positionSchema })

/**
 * Names a change by its place. A null attempt means a change made by the run, a number means a
 * change made by recovery in that attempt.
 */
const undoSchema = z.object({
  occurrenceId: z.string(),
  routineId: routineIdSchema,
  anchor: z.string(),
  sequence: countSchema,
  attempt: countSchema.nullable(),
})

const lists = { batches: listBatches, changes: listChanges, recovery: listRollbacks }

/** Shows what a run has done, and undoes single changes of it that are still current. */
export class RoutineChangesView {
  #needs: Needs
  #tokens = new SignedTokens()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Also catches conflicts raised while the store is being read, not only those found by comparing
   * anchors.
   */
  page(query: RoutineActivityQuery): Promise<RoutineActivityPage> {
    return this.#readPage(query).catch(refuseChanged)
  }

  async #readPage(query: RoutineActivityQuery): Promise<RoutineActivityPage> {
    const { occurrenceId, stream = 'batches', cursor } = query
    const { store, memory } = this.#needs
    const activity = await readActivity(this.#needs, occurrenceId, query.routineId)
    const { run, routineId, work, receipts, anchor } = activity
    // A cursor that can't be read gives no anchor, so it is refused like an outdated one instead
    // of starting again at the first page.
    const known = cursor ? this.#tokens.read(cursor, cursorSchema) : undefined
    const isCurrent = known?.anchor === anchor && known.stream === stream
    if (cursor && !isCurrent) throw changed()

    const tokenFor = (place: ChangePlace) =>
      this.#tokens.write({ occurrenceId, routineId, anchor, ...place })
    const list = lists[stream]
    const { items, next } = await list({ store, memory, tokenFor }, activity, known?.position ?? {})
    // A single record is enough to know whether there was any recovery.
    const rollbacks = work && (await store.effectRollbackPage({ ...readerOf(work), limit: 1 }))
    // A page of two states would offer to undo what is no longer so.
    const latest = await readActivity(this.#needs, occurrenceId, routineId)
    if (latest.anchor !== anchor) throw changed()
    // A receipt counts as one batch plus the pages of its prior proof: one with three pages adds
    // 4, one without a proof adds 1.
    return {
      routines: run.routineIds,
      routineId,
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

  /**
   * Permission is checked at once, so that nothing waits for the write in vain, and again with the
   * anchor inside it, because the state may have changed by then.
   */
  async undo(token: string) {
    const { memory, assertMayUndo } = this.#needs
    assertMayUndo()
    const target = this.#tokens.read(token, undoSchema)
    if (!target) throw changed()
    // Compares the anchor on each call, so a token stops working as soon as the state it was
    // issued for has changed.
    const readWork = async () => {
      assertMayUndo()
      const { anchor, work } = await readActivity(
        this.#needs,
        target.occurrenceId,
        target.routineId,
      )
      if (anchor !== target.anchor || !work) throw changed()
      return work
    }
    // Drops the work, since the journal below only needs the check to pass or throw.
    const assertCurrent = async () => void (await readWork())
    await memory.withWrite(async () => {
      const work = await readWork()
      // A conflict while looking up the change gets the same message as an outdated token.
      const undoToken = await this.#findUndoToken(work, target).catch(refuseChanged)
      // It is the user's change: the run has none of it.
      const journal = { assertCurrent, prepare: assertCurrent, committed() {} }
      await memory.withMutationJournal(journal, () => memory.undo(undoToken))
    })
  }

  async #findUndoToken(work: WorkRecord, place: ChangePlace) {
    const effect = await this.#findChange(work, place)
    const { undoToken } = effect?.mutation ?? {}
    // The place decides which rule applies: changes of the run and changes of recovery are left to
    // the user under different conditions.
    const isOver = isLeftToUser[place.attempt === null ? 'changes' : 'recovery']
    const isCurrent =
      effect &&
      isOver(work) &&
      (await this.#needs.memory.verifyMutation(effect.mutation)) === 'verified'
    // A change that was found but has no undo token is refused as well.
    if (isCurrent && undoToken) return undoToken
    throw changed()
  }

  async #findChange(work: WorkRecord, { sequence, attempt }: ChangePlace) {
    const { store } = this.#needs
    const reader = readerOf(work)
    if (attempt !== null) {
      // The attempt has to match, so a token for an earlier attempt can't undo the result of a
      // later one.
      const rollback = await store.effectRollback({ ...reader, sequence })
      const isMade = rollback?.attempt === attempt && rollback.status === 'verified'
      return isMade ? rollback.effect : undefined
    }
    // Reads a page of one: for sequence 5 it asks for what follows 4. A record that is not kept
    // counts as not found.
    const page = await store.effectPage({ ...reader, after: sequence - 1, limit: 1 })
    return page.records.find(isKept)?.effect
  }
}

/** The store does not read for a state that is gone, and can't tell the user so. */
function refuseChanged(failure: unknown): never {
  // Only conflicts are reworded; any other failure is passed on as it is, so its cause is not
  // hidden.
  throw failure instanceof ProductError && failure.code === 'conflict' ? changed() : failure
}

function changed() {
  return new ProductError('conflict', 'This history changed. Open it again to refresh.')
}
