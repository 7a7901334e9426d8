/*
 * Saves the AI defaults through the bridge, then tells those who subscribed with
 * `onAiDefaultsSaved`.
 */
import type { AiProfiles } from '../../../../shared/records/aiProfiles.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { shareSource } from '../helpers/shareSource.ts'
import { profileUpdate } from './profileUpdate.ts'

const saves = shareSource(() => () => {})

/** For screens that begin new work with these defaults. */
export const onAiDefaultsSaved = saves.subscribe

export async function saveAiDefaults(profiles: AiProfiles) {
  const result = await BridgeClient.applyWorkspaceAiDefaults(profileUpdate(profiles))
  // Reached only when the bridge call resolves; a rejected save goes to the caller and nobody is
  // told.
  saves.tell()
  return result
}
