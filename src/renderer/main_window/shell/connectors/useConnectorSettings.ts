import { use, useEffect, useRef, useState } from 'react'
import type {
  ConnectorStatusList,
  ConnectorStatusListEntry,
} from '../../../../shared/records/connectors.ts'
import type { ExternalAccountPreferenceUpdate } from '../../../../shared/records/externalAccounts.ts'
import { RuntimeConnectionContext } from '../ai/connection/RuntimeConnectionContext.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'
import { useRefreshed } from '../state/useRefreshed.ts'
import { changeSwitches, connectorSettingsView, type Switches } from './connectorSettingsView.ts'

export type ConnectorSettings = ReturnType<typeof useConnectorSettings>

/** The connectors and accounts of the workspace, and what the user lets Tavrin do with them. */
export function useConnectorSettings() {
  const { value, failure, refresh, take } = useRefreshed('connectors', () =>
    BridgeClient.connectorCatalog(false),
  )
  // Another AI or account reaches something else.
  const { revisions } = use(RuntimeConnectionContext)
  const readRevisions = useRef(revisions)
  useEffect(() => {
    if (readRevisions.current !== revisions) refresh()
    readRevisions.current = revisions
  }, [revisions, refresh])
  const { run, pending, failure: saveFailure } = useAction<string>()
  const { run: check, running: checking, failure: checkFailure } = useAction<'check'>()
  /** The switches that are being saved, shown before they hold. */
  const [changes, setChanges] = useState<readonly (Switches & { connectorId: string })[]>([])
  const list = value && changes.reduce(withSwitches, value)

  return {
    view: list && connectorSettingsView(list),
    isChecking: checking !== null,
    /** Whether a change of this connector or account is still being saved. */
    isSaving: (id: string) => pending.includes(id),
    saveFailure,
    failure: checkFailure ?? (value ? null : failure),
    /** Asks the AIs again, which takes seconds. */
    recheck: () =>
      check('check', async (signal) => {
        await BridgeClient.connectorCatalog(true)
        // The user may have changed something meanwhile.
        if (!signal.aborted) refresh()
      }),
    async changeConnector(entry: ConnectorStatusListEntry, change: Partial<Switches>) {
      const switches = changeSwitches(entry, change)
      setChanges((others) => [...others, switches])
      await run(entry.connectorId, async () =>
        take(await BridgeClient.updateConnectorAuthority(switches)),
      )
      setChanges((all) => all.filter((each) => each !== switches))
    },
    changeAccount: (update: ExternalAccountPreferenceUpdate) =>
      run(update.externalAccountId, async () =>
        take(await BridgeClient.updateExternalAccountPreference(update)),
      ),
  }
}

/** A connector has the same switches for every account and AI. */
function withSwitches(
  list: ConnectorStatusList,
  switches: Switches & { connectorId: string },
): ConnectorStatusList {
  const entries = list.entries.map((entry) =>
    entry.connectorId === switches.connectorId ? { ...entry, ...switches } : entry,
  )
  return { ...list, entries }
}
