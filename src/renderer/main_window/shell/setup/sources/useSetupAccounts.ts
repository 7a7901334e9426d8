/*
 * Loads the accounts for a provider, saves changes to their preferences, and offers them both
 * singly and grouped by mailbox. A change of provider empties the list and loads it again. Loads
 * and saves write to the same `list`, from which the filtered accounts and mailboxes are derived
 * at each render.
 */
import { useCallback, useEffect, useState } from 'react'
import type { ConnectorStatusList } from '../../../../../shared/records/connectors.ts'
import type { ExternalAccountPreferenceUpdate } from '../../../../../shared/records/externalAccounts.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { groupByMailbox } from '../../connectors/connectorSettingsView.ts'
import { useAction } from '../../state/useAction.ts'

export type SetupAccounts = ReturnType<typeof useSetupAccounts>

/**
 * The mailboxes and calendars that the connected AI reaches.
 * @param onlyOwn Leaves out what only another AI reaches.
 */
export function useSetupAccounts(providerId: string | null, onlyOwn: boolean) {
  const [list, setList] = useState<ConnectorStatusList | null>(null)
  const { run, running, failure, stop } = useAction<'load'>()
  // Apart from the loading action, so that each has its own progress and failure.
  const updates = useAction<string>()

  const load = useCallback(() => {
    stop()
    // Undefined unless the list is to be narrowed and a provider is known.
    const own = (onlyOwn && providerId) || undefined
    return run(
      'load',
      async (signal) => {
        const found = await BridgeClient.connectorCatalog(true, own)
        if (!signal.aborted) setList(found)
      },
      (error) => `Could not check connected accounts. ${stepErrorMessage(error)}`,
    )
  }, [providerId, onlyOwn, run, stop])

  useEffect(() => {
    setList(null)
    if (providerId) void load()
    else stop()
  }, [providerId, load, stop])

  // Filters here as well, because the lists that arrive through `update` are requested without a
  // provider.
  const accounts =
    list?.accounts.filter(
      ({ runtimeProviderId }) => !onlyOwn || runtimeProviderId === providerId,
    ) ?? null
  return {
    /** Null until they are known. */
    accounts,
    mailboxes: accounts && groupByMailbox(accounts),
    isLoading: running !== null,
    isSaving: updates.running !== null,
    failure,
    saveFailure: updates.failure,
    load,
    update: (update: ExternalAccountPreferenceUpdate) =>
      updates.run(
        JSON.stringify(update),
        async () => {
          // After a failed save the list is read again, to show what is stored. Should that fail
          // too, the old list stays; either way the first error is passed on and becomes
          // `saveFailure`.
          try {
            setList(await BridgeClient.updateExternalAccountPreference(update))
          } catch (error) {
            const stored = await BridgeClient.connectorCatalog(false).catch(() => null)
            if (stored) setList(stored)
            throw error
          }
        },
        stepErrorMessage,
      ),
  }
}
