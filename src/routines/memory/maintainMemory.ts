/*
 * Does one turn of the memory routines: the health check, then the trash if the tidy is among
 * them, then the reviews one by one. An end from the check or a review is handed on at once, and
 * what would come after it waits for a later turn. If none comes, the receipts in the run decide
 * whether it is completed or partial.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SteadyClock } from '../../shared/node/storage/SteadyClock.ts'
import { isMemoryReview } from '../../shared/records/routines.ts'
import { substituteReceipt } from '../../shared/routines/stepReceipts.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { OngoingRun } from '../executor/OngoingRun.ts'
import type { TurnEnd } from '../executor/TurnEnd.ts'
import { checkHealth } from './checkHealth.ts'
import type { MemoryMaintenance } from './MemoryMaintenance.ts'
import type { MemoryReviews } from './MemoryReviews.ts'

export interface MaintenanceNeeds {
  memory: Pick<MemoryRepository, 'purgeExpiredTrash' | 'verifyTrashRetention'>
  /** Whether the clock says for sure how long something has been in the trash. */
  steadyClock?: Pick<SteadyClock, 'isSteady'>
  /** Without it, no memory routine ever runs. */
  maintenance?: MemoryMaintenance
  /** Without it, only the daily tidy runs. */
  reviews?: MemoryReviews
}

/** The work of the memory routines, which share the check of the memory's health. */
export async function maintainMemory(
  ongoing: OngoingRun,
  needs: MaintenanceNeeds,
): Promise<TurnEnd> {
  const { maintenance, reviews } = needs
  if (!maintenance) throw unavailable()
  const { definitions, retriedStep } = ongoing
  const unfinished = await checkHealth(ongoing, maintenance)
  if (unfinished) return unfinished

  const isTidy = definitions.some(({ id }) => id === 'memory-tidy-daily')
  // The count is also 1 when an earlier turn was blocked. Nothing is purged then, nor in the retry
  // of a single step.
  const isBlocked = ongoing.receipts.some(({ counts }) => counts.repairBlocked === 1)
  if (isTidy && !retriedStep && !isBlocked) await emptyTrash(ongoing, needs)

  for (const routine of definitions.filter(({ id }) => isMemoryReview(id))) {
    if (retriedStep && retriedStep !== routine.id) continue
    if (!reviews) throw unavailable()
    // Asked before each review and not once ahead of the loop, because every review is awaited in
    // between.
    ongoing.assertCurrent()
    const waiting = await reviews.review(ongoing, routine)
    if (waiting) return waiting
  }
  // One partial step, such as a check with a failed repair, makes the whole run partial even if
  // every review went well.
  const isPartial = ongoing.run.stepReceipts.some(({ outcome }) => outcome === 'partial')
  return {
    state: isPartial ? 'partial' : 'completed',
    attention: ongoing.run.attention,
    message: isPartial ? 'Completed with issues.' : 'Routine completed.',
  }
}

async function emptyTrash(ongoing: OngoingRun, { memory, steadyClock }: MaintenanceNeeds) {
  const { policy, turn, receipts, definitions } = ongoing
  const { trashRetentionDays: retentionDays } = policy
  // Without a clock to ask, time counts as steady. With one that is not, the memory has to confirm
  // the retention, or the step ends without a receipt.
  const isSteady = (await steadyClock?.isSteady()) ?? true
  // What is there to delete is left to the next tidy.
  if (!isSteady && !(await memory.verifyTrashRetention(retentionDays))) return
  const title = 'Trash retention'
  ongoing.report({
    phase: 'purging',
    completed: receipts.length,
    total: definitions.length + 1,
    currentStep: title,
    message: 'Removing only recoverable trash that has passed its retention period.',
  })
  const startedAt = ongoing.now().toISOString()
  const purged = await memory.purgeExpiredTrash(retentionDays, { signal: turn.signal })
  ongoing.add(
    substituteReceipt({
      stepId: 'trash-retention',
      title,
      outcome: 'completed',
      summary: purged
        ? `${purged.toLocaleString()} expired trash records were purged.`
        : 'No expired trash records were present.',
      startedAt,
      completedAt: ongoing.now().toISOString(),
      counts: { purged, retentionDays },
    }),
  )
  // Saved before the reviews begin, so that the receipt of a finished purge doesn't depend on how
  // they end.
  await ongoing.save()
}

function unavailable() {
  return new ProductError('validation-failed', 'Routine handler is not available.')
}
