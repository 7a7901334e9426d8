import { isDeepStrictEqual } from 'node:util'
import { asMap } from '../../asMap.ts'
import type { RecoveryEpisode } from './recoveryEpisode.ts'
import type { WorkRecord } from './workRecord.ts'

/** What an intervention changes; null when it changes nothing. */
export interface Intervention {
  work?: WorkRecord
  episode?: RecoveryEpisode
}

/** What a work notes of a choice: about these targets, with when each was first seen, or about all. */
export function choiceOf({ checkpoint }: WorkRecord, chosen: 'all' | Record<string, string>) {
  if (chosen === 'all') return { manualInterventionAll: true }
  return { manualChoiceTargets: { ...asMap(checkpoint.manualChoiceTargets), ...chosen } }
}

export function withChoice(work: WorkRecord, choice: Record<string, unknown>): Intervention | null {
  const checkpoint = { ...work.checkpoint, ...choice, manualIntervention: true }
  if (isDeepStrictEqual(checkpoint, work.checkpoint)) return null
  return { work: { ...work, checkpoint, revision: work.revision + 1 } }
}

export function withFlag(intervention: Intervention | null, episode: RecoveryEpisode | null) {
  if (!episode?.measurement || episode.measurement.manualIntervention) return intervention
  const measurement = { ...episode.measurement, manualIntervention: true }
  return { ...intervention, episode: { ...episode, measurement, revision: episode.revision + 1 } }
}
