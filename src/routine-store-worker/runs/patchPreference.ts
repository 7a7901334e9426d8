import { isDeepStrictEqual } from 'node:util'
import {
  type RoutinePreference,
  type RoutinePreferenceChange,
  routinePreferenceSchema,
} from '../../shared/records/routines.ts'
import { sameRunProfile } from '../../shared/records/runProfiles.ts'

/** The preference as changed; the saved one itself when it already has all that is asked for. */
export function patchPreference(
  saved: RoutinePreference | undefined,
  { defaults, patch, hasNewDefault }: RoutinePreferenceChange,
): RoutinePreference {
  const wanted = Object.entries(patch).filter(([, value]) => value !== undefined)
  const isKept = ([name, value]: [string, unknown]) =>
    isDeepStrictEqual(saved?.[name as keyof RoutinePreference], value)
  if (saved && wanted.every(isKept) && !hasNewDefault) return saved
  return routinePreferenceSchema.parse({
    ...(saved ?? defaults),
    ...Object.fromEntries(wanted),
    updatedAt: defaults.updatedAt,
  })
}

/**
 * Counts the changes of whether and with which AI profile a routine runs: a run that was admitted
 * before the last one can no longer save its work.
 */
export function bumpPreferenceRevisions(
  previous: RoutinePreference | undefined,
  { controlRevision: _, profileRevision: __, ...next }: RoutinePreference,
  hasNewDefault = false,
): RoutinePreference {
  if (!previous) return next
  const isOtherProfile =
    !sameRunProfile(previous.runProfile, next.runProfile) || (hasNewDefault && !next.runProfile)
  const isOtherControl = isOtherProfile || previous.enabled !== next.enabled
  const controlRevision = (previous.controlRevision ?? 0) + Number(isOtherControl)
  const profileRevision = (previous.profileRevision ?? 0) + Number(isOtherProfile)
  return {
    ...next,
    ...(controlRevision > 0 && { controlRevision }),
    ...(profileRevision > 0 && { profileRevision }),
  }
}
