/*
 * Translates a recommendation's proposed operation into a change that the task controls can make,
 * carries it out, and can take it back. findTaskChange validates and describes the change without
 * making it; changeTask performs it and returns the revision it led to, plus the earlier values
 * for an update; restoreTask uses that record to undo. The revision is handed along at each step,
 * so a task that has moved on in between is not overwritten.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { declaresTask } from '../../shared/memory/documentRoles.ts'
import type { DescribedDocument } from '../../shared/memory/memoryDocument.ts'
import type {
  DecisionTaskUpdate,
  MaintenanceDecision,
  ProposedOperation,
} from '../../shared/records/maintenanceDecisions.ts'
import {
  type Obligation,
  type ObligationPatch,
  obligationPatchSchema,
  obligationSchema,
} from '../../shared/records/tasks.ts'
import type { DocumentReader } from '../reviews/applyProposals.ts'
import type { Resolution } from './MaintenanceDecisionStore.ts'
import type { TaskControls } from './TaskControls.ts'

/** What a recommendation means for a task, which only the tasks themselves may change. */
type TaskChange = { taskId: string; revision: string } & (
  | { type: 'dismiss' }
  | { type: 'update'; patch: ObligationPatch; before: DecisionTaskUpdate['before'] }
)

/** Nothing when the recommendation concerns no task. Fails when it can't be done to a task. */
export async function findTaskChange(
  { proposedOperations }: MaintenanceDecision,
  memory: DocumentReader,
): Promise<TaskChange | undefined> {
  // Reads the documents of all operations, so that a task is noticed even when it is not the first
  // one.
  const documents = await Promise.all(
    proposedOperations.map(({ documentId }) => memory.read(documentId)),
  )
  const document = documents.find(({ frontmatter }) => declaresTask(frontmatter))
  if (!document) return undefined
  const [operation, ...others] = proposedOperations
  // A task change has to stand alone: a proposal that touches a task and anything else besides is
  // refused as a whole, not applied in part.
  if (!operation || others.length) throw unsupportedError()
  const task = readTask(document)
  // Also catches a task that readTask could not make out, since undefined is not 'open' either.
  if (task?.state !== 'open' || document.revision !== operation.expectedRevision) {
    const message =
      operation.type === 'trash'
        ? 'This task changed or is no longer open. Review its current state before applying this recommendation.'
        : 'This task changed. Refresh the recommendation before applying it.'
    throw new ProductError('conflict', message)
  }
  const changed = { taskId: task.obligationId, revision: document.revision }
  if (operation.type === 'trash') return { ...changed, type: 'dismiss' }
  // Undefined for any operation other than an addendum or a change of the due date alone.
  const update = updateOf(operation, task)
  if (!update) throw unsupportedError()
  const patch = obligationPatchSchema.safeParse(update.patch)
  // The parsed patch comes after the spread of update and so replaces the raw one, while before is
  // kept from it.
  if (patch.success) return { ...changed, type: 'update', ...update, patch: patch.data }
  const message = 'This task update needs a revised recommendation. Refresh it or open the task.'
  throw new ProductError('validation-failed', message)
}

/** Answers what the decision has to remember of it. */
export async function changeTask(
  change: TaskChange,
  controls: TaskControls | undefined,
  memory: DocumentReader,
): Promise<Partial<Resolution>> {
  const tasks = requireControls(controls)
  const { taskId: obligationId, revision: expected } = change
  try {
    if (change.type === 'dismiss') {
      const { revision } = await tasks.dismiss(obligationId, expected)
      return { resolutionTaskDismissal: { obligationId, revision } }
    }
    const { before, patch } = change
    const { revision } = await tasks.update(obligationId, expected, patch)
    return { resolutionTaskUpdate: { obligationId, revision, before } }
  } catch (failure) {
    // A failed call may still have changed the task. If the document is at the expected revision
    // nothing happened, and the original failure is passed on. If it has moved, or can't be read,
    // the result is unknown and is reported as such, with the failure as its cause.
    const document = await memory.read(obligationId).catch(() => undefined)
    if (document?.revision === expected) throw failure
    const message =
      change.type === 'dismiss'
        ? 'The task may have changed. Review it in Today → Tasks before retrying; its recommendation has not been marked applied.'
        : 'The task may have changed. Review it before retrying; this recommendation is still pending.'
    throw new ProductError('uncertain-outcome', message, {}, { cause: failure })
  }
}

/** Takes back what `changeTask` did. Fails when the task was changed since. */
export async function restoreTask(
  { resolutionTaskDismissal: dismissal, resolutionTaskUpdate: update }: Partial<Resolution>,
  controls: TaskControls | undefined,
  memory: DocumentReader,
) {
  const tasks = requireControls(controls)
  if (dismissal) {
    const { obligationId, revision } = dismissal
    // A task that the user has opened again would be taken for one that this did.
    if ((await memory.read(obligationId)).revision !== revision) {
      const message =
        'The task changed after it was dismissed. Review it in Today → Tasks instead of undoing over newer changes.'
      throw new ProductError('conflict', message)
    }
    await tasks.reopen(obligationId, revision)
  }
  // The earlier values are sent as an ordinary patch against the revision that the change
  // produced, so the update fails if the task has been edited since.
  if (update) await tasks.update(update.obligationId, update.revision, update.before)
}

/**
 * Builds the patch along with the values that undo it. Notes are replaced as a whole list: with
 * ['a'] on the task and 'b' proposed, the patch holds ['a', 'b'] and before holds ['a'].
 */
function updateOf(operation: ProposedOperation, { reviewNotes = [], due }: Obligation) {
  if (operation.type === 'append-addendum') {
    return {
      patch: { reviewNotes: [...reviewNotes, operation.content] },
      before: { reviewNotes },
    }
  }
  if (operation.type !== 'update-fields') return undefined
  const { due: date, ...otherFields } = operation.fields
  // The due date has to be the one field changed; a proposal that also sets another is turned
  // down, so no part of it is silently lost.
  if (date === undefined || Object.keys(otherFields).length) return undefined
  const { time = null, timezone = null } = due ?? {}
  // A new date keeps the time and timezone the task had: due on the 1st at 09:00 and moved to the
  // 4th, it is still due at 09:00. A null date clears the whole due value.
  return { patch: { due: date ? { date, time, timezone } : null }, before: { due } }
}

/**
 * The obligation must carry the id of its own document, because the same id is used both to
 * address the task controls and to read the document.
 */
function readTask({ id, frontmatter }: DescribedDocument) {
  const { data: task } = obligationSchema.safeParse(frontmatter.obligation)
  return task?.obligationId === id ? task : undefined
}

function requireControls(controls: TaskControls | undefined) {
  if (controls) return controls
  const message = 'Task controls are unavailable. Reopen the workspace and try again.'
  throw new ProductError('runtime-unavailable', message)
}

function unsupportedError() {
  const message =
    'This proposal needs a supported task change. Refresh the recommendation, open the task, or leave it unchanged.'
  return new ProductError('unsupported', message)
}
