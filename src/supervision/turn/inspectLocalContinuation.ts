/*
 * Gathers saved continuation hints for a run of one routine and folds them into a single token.
 * The run's shape, its root work and the scope of its recovery are checked in turn, and any failed
 * check answers null. Hints come from the root and, for some retries, from the roots of the source
 * run. The token tells whether the same saved state has already been tried.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import { assertRecoveryScope } from '../../shared/node/supervision/recoveryScope.ts'
import { sameWorkIdentity, usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  type LocalContinuationHint,
  localContinuationHintSchema,
  localContinuationKindSchema,
} from '../../shared/records/routines.ts'
import { rootWorks } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

/** Whether a waiting run can go on from saved results, without the network or the AI. */
export async function inspectLocalContinuation(
  { store }: TurnContext,
  run: RoutineOccurrence,
): Promise<LocalContinuationHint | null> {
  const { workspaceId, occurrenceId, routineIds, requestedProfile, retry, dispatch } = run
  const kind = localContinuationKindSchema.safeParse(routineIds[0]).data
  const strategy = retry?.supervision?.strategy
  const asksAnew = strategy === 'refresh-evidence' || strategy === 'rediscover-capabilities'
  if (!kind || routineIds.length > 1 || !requestedProfile || asksAnew) return null

  const works = await store.workForOccurrence(workspaceId, occurrenceId)
  const root = rootWorks(works).find(({ routineId }) => routineId === kind)
  const isLocal =
    root?.effect === 'reversible-local' ||
    (kind === 'daily-briefing' && root?.effect === 'read-only')
  if (!root || !isLocal || root.generation !== (run.generation ?? 0) || !canGoOn(root)) return null
  if (!usesRunProfile(root, requestedProfile)) return null

  // Without a supervised retry the test gives undefined for each work, so nothing counts as
  // recovered.
  const recovered = works.filter(({ id }) => retry?.supervision?.workIds.includes(id))
  if (!isRecoverable(root, run, recovered)) return null
  const candidates = [root]
  const source = retry?.sourceOccurrenceId
  // The source run's works join only if a recovered work names that run as its origin; otherwise
  // the root stands alone.
  if (source && recovered.some(({ checkpoint }) => checkpoint.sourceOccurrenceId === source)) {
    const earlier = rootWorks(await store.workForOccurrence(workspaceId, source))
    candidates.push(...earlier.filter(({ routineId }) => routineId === kind))
  }
  const saved = candidates.flatMap((work) => {
    const hint = localContinuationHintSchema.safeParse(work.checkpoint.localContinuationHint).data
    // The hint must be of this kind, and its work must still be able to go on and share the root's
    // identity.
    const isUsable = hint?.kind === kind && canGoOn(work) && sameWorkIdentity(root, work)
    return isUsable ? [[work.id, work.generation, hint.token]] : []
  })
  if (!saved.length) return null
  // Sorting keeps the digest independent of the order in which the store lists the works.
  saved.sort((one, other) => compareTexts(JSON.stringify(one), JSON.stringify(other)))
  const token = recordDigest([root.id, root.generation, requestedProfile, saved])
  const tried = dispatch?.localContinuation
  // A token that ended up needing the provider is not offered again; a new hint or generation
  // changes the digest and allows another try.
  return tried?.needsProvider && tried.token === token ? null : { kind, token }
}

function isRecoverable(root: WorkRecord, run: RoutineOccurrence, recovered: WorkRecord[]) {
  try {
    assertRecoveryScope(root, run, recovered)
    return true
  } catch (failure) {
    // Only a refused scope means no; other failures, such as a defect, must surface.
    if (failure instanceof ProductError && failure.code === 'cancelled') return false
    throw failure
  }
}
