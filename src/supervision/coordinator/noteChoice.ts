/*
 * Marks works as touched by the user's choice before that choice is carried out. It reaches them
 * in two ways: directly, as works that recover the target, and through the notices that list the
 * target, as root works of the run that failed. Both end in note, which writes under the revisions
 * it has read and throws a conflict if that doesn't succeed.
 */
import type { HealthChoice } from '../../health/HealthPorts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { choiceOf, withChoice, withFlag } from '../../shared/node/supervision/manualChoices.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import { rootWorks } from '../turn/runWorks.ts'
import { untilCommitted } from '../untilCommitted.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * Notes, before the user's choice is carried out, that the recovery of what it is about has not got
 * along by itself. Otherwise the reliability report would count it as such.
 */
export async function noteChoice(context: RecoveryContext, choice: HealthChoice) {
  const { store } = context
  const { workspaceId, occurrenceId, targetId } = choice
  const recoveries = occurrenceId
    ? await store.workForOccurrence(workspaceId, occurrenceId)
    : await store.pendingWork(workspaceId)
  for (const work of recoveries) {
    if (work.checkpoint.recoveryTarget === targetId) await note(context, work, 'all')
  }
  for (const issue of await store.issues(workspaceId)) {
    const { targetRecovery, targetFirstSeenAt, firstSeenAt, routineId } = issue
    const sourceId = targetRecovery?.[targetId]?.sourceOccurrenceId ?? issue.occurrenceId
    // Without an occurrenceId, sourceId is compared with itself, so a notice that lists the target
    // is enough. With one, the target must have failed in that very run.
    const isMeant = issue.targetIds.includes(targetId) && (occurrenceId ?? sourceId) === sourceId
    if (!isMeant || isBeyondRecovery(issue)) continue
    // A root work may cover other targets as well, so just this one is marked, with the time when
    // its failure was first seen.
    const chosen = { [targetId]: targetFirstSeenAt?.[targetId] ?? firstSeenAt }
    for (const root of rootWorks(await store.workForOccurrence(workspaceId, sourceId))) {
      if (root.routineId === routineId) await note(context, root, chosen)
    }
  }
}

async function note(
  context: RecoveryContext,
  { id, generation }: WorkRecord,
  chosen: 'all' | Record<string, string>,
) {
  const { store } = context
  const isNoted = await untilCommitted(async () => {
    const work = await store.readSupervision('work', id)
    // True means that there is nothing left to mark, so a work that has ended or has another
    // generation by now is no conflict.
    if (work?.generation !== generation || hasEnded(work)) return true
    const episode = await episodeOf(context, work)
    if (episode?.state === 'resolved' || episode?.state === 'cancelled') return true
    const noted = withFlag(withChoice(work, choiceOf(work, chosen)), episode)
    if (!noted) return true
    return store.commitSupervision({
      ...noted,
      expectedRevisions: {
        [`work:${id}`]: work.revision,
        ...(episode && { [`episode:${episode.id}`]: episode.revision }),
      },
    })
  })
  if (isNoted) return
  const message = 'Recovery measurements changed during manual admission.'
  throw new ProductError('conflict', message)
}
