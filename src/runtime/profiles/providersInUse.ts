/*
 * Gathers the profiles from defaults, overrides, routines, conversations and running work, and
 * reduces them to a list of distinct provider ids. It is a pure function of its input.
 */
import type { AiProfiles } from '../../shared/records/aiProfiles.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'

interface AiWork {
  profiles: Pick<AiProfiles, 'defaultProfile' | 'conversationOverride' | 'backgroundOverride'>
  routines: readonly Pick<RoutinePreference, 'runProfile'>[]
  conversations: readonly Pick<ConversationRecord, 'runProfile' | 'archivedAt' | 'trashedAt'>[]
  /** The profiles of work under way. */
  active: readonly RunProfile[]
}

/** The AI providers that a workspace works with, whose connectors its user therefore wants to see. */
export function providersInUse({ profiles, routines, conversations, active }: AiWork) {
  const { defaultProfile, conversationOverride, backgroundOverride } = profiles
  // Only stored conversations are filtered; a run listed in `active` counts whatever became of its
  // conversation.
  const live = conversations.filter(({ archivedAt, trashedAt }) => !archivedAt && !trashedAt)
  const chosen = [...routines, ...live].map(({ runProfile }) => runProfile)
  const all = [defaultProfile, conversationOverride, backgroundOverride, ...chosen, ...active]
  // Null profiles vanish in `flatMap`, and the set keeps first-seen order: a, b, a, d gives a, b,
  // d, so the default's provider leads.
  return [...new Set(all.flatMap((profile) => (profile ? [profile.providerId] : [])))]
}
