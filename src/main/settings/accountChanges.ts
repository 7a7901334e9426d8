/*
 * Carries a change of a connection's account through its steps: begin stores it as pending, prove
 * attaches the evidence, complete closes it and brings the selected account into line. The
 * functions write nothing themselves; they compute new settings from those given, and
 * SettingsStore runs them inside its queued change. Proving and completing require that the stored
 * change still has the same id, so a replaced change cannot go on.
 */
import {
  ProductError,
  RuntimeAccountChangeUnverifiedError,
} from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  type AccountChangeProof,
  accountChangeProofSchema,
  type RuntimeAccountChange,
  runtimeAccountChangeSchema,
} from '../../shared/records/runtimeAccountChanges.ts'
import type { AppSettings } from './appSettings.ts'

/** A runtime provider and the connection through which it works. */
export interface RuntimeConnectionKey {
  providerId: string
  connectionId?: string
}

/** The connection's latest change; one that cannot be read must not pass for none. */
export function storedAccountChange(
  { runtimeAccountChanges }: AppSettings,
  { providerId, connectionId }: RuntimeConnectionKey,
) {
  const entry = connectionId ? runtimeAccountChanges[providerId]?.[connectionId] : undefined
  if (entry === undefined) return null
  // The settings schema keeps these entries unchecked, so this is where one is validated. Its own
  // ids must also match the keys it was found under.
  const { data } = runtimeAccountChangeSchema.safeParse(entry)
  if (data?.providerId === providerId && data.connectionId === connectionId) return data
  throw new RuntimeAccountChangeUnverifiedError()
}

/** Each step gives the settings to write, or null when they already stand. */
export function beginAccountChange(settings: AppSettings, change: RuntimeAccountChange) {
  if (change.state !== 'pending' || change.proof) {
    throw new ProductError(
      'validation-failed',
      'Account change must start without completion evidence.',
    )
  }
  const stored = readableChange(settings, change)
  // A change with a new id replaces whatever is stored, even one still pending; the older one then
  // fails in requireChange.
  if (stored?.id !== change.id) return withChange(settings, change)
  // Repeating an identical begin is harmless. The same id with other content, such as a proof
  // already recorded, is refused below.
  if (isSameJson(stored, change)) return null
  throw new ProductError('cancelled', 'An account change cannot be restarted with the same intent.')
}

export function proveAccountChange(
  settings: AppSettings,
  change: RuntimeAccountChange,
  given: AccountChangeProof,
) {
  const stored = requireChange(settings, change)
  const proof = accountChangeProofSchema.parse(given)
  if (stored.proof && !isSameJson(stored.proof, proof)) {
    throw new ProductError('conflict', 'Verified account change evidence cannot be replaced.')
  }
  // Builds on the stored record, not on the caller's, and takes only the proof from outside.
  return withChange(settings, runtimeAccountChangeSchema.parse({ ...stored, proof }))
}

export function completeAccountChange(settings: AppSettings, change: RuntimeAccountChange) {
  const stored = requireChange(settings, change)
  const { proof, providerId, connectionId } = stored
  if (!proof) {
    throw new ProductError('validation-failed', 'Account change has no verified evidence.')
  }
  // A repeated completion must not touch the selection again, as it may have changed since.
  if (stored.state === 'complete') return null

  const completed = withChange(settings, { ...stored, state: 'complete' })
  if (proof.state === 'unchanged') return completed
  // Starts without the connection's old selection. Only a signed-in proof puts one back, dated by
  // the proof's verifiedAt; any other state that gets here leaves none.
  const { [connectionId]: _, ...selected } = settings.selectedRuntimeAccounts[providerId] ?? {}
  if (proof.state === 'signed-in') {
    const { accountScope } = proof.profile
    selected[connectionId] = { accountScope, selectedAt: proof.verifiedAt }
  }
  const selectedRuntimeAccounts = { ...settings.selectedRuntimeAccounts, [providerId]: selected }
  return { ...completed, selectedRuntimeAccounts }
}

function requireChange(settings: AppSettings, change: RuntimeAccountChange) {
  const stored = storedAccountChange(settings, change)
  if (stored?.id === change.id) return stored
  throw new ProductError('cancelled', 'Account change was replaced.')
}

/** A new change may replace one that cannot be read any more. */
function readableChange(settings: AppSettings, change: RuntimeAccountChange) {
  try {
    return storedAccountChange(settings, change)
  } catch {
    return null
  }
}

function withChange(settings: AppSettings, change: RuntimeAccountChange): AppSettings {
  const { providerId, connectionId } = change
  const changes = { ...settings.runtimeAccountChanges[providerId], [connectionId]: change }
  return {
    ...settings,
    runtimeAccountChanges: { ...settings.runtimeAccountChanges, [providerId]: changes },
  }
}

/** Records that come from the same schema have their fields in the same order. */
