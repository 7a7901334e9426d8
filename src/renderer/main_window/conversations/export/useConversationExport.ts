/*
 * Reads the export catalog on mounting and runs an export through the bridge, keeping the catalog,
 * the operation id and the result text for the dialog. Saving holds the id in state until the call
 * settles, and cancelling sends that same id, so cancel belongs to the time while isExporting is
 * true. Failures of loading, saving and cancelling share one text.
 */
import { useEffect, useState } from 'react'
import type { ResponseOf } from '../../../../shared/contract/ChannelContract.ts'
import type { TransferSelection } from '../../../../shared/records/conversationTransfers.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { useAction } from '../../shell/state/useAction.ts'

const describe = (error: unknown) =>
  describeBridgeError(error, 'Conversation export could not finish. Try again.')

/** What can be exported, and the export under way. */
export function useConversationExport() {
  const [catalog, setCatalog] = useState<ResponseOf<'runtime.conversations.exportCatalog'> | null>(
    null,
  )
  const [operationId, setOperationId] = useState<string | null>(null)
  const [result, setResult] = useState<string | null>(null)
  const { run, failure, setFailure } = useAction()

  useEffect(() => {
    BridgeClient.conversationExportCatalog().then(setCatalog, (error) => {
      // An empty list instead of null ends the loading state, so the dialog shows the failure
      // alone.
      setCatalog([])
      setFailure(describe(error))
    })
  }, [setFailure])

  return {
    /** Null until it is read. */
    catalog,
    isExporting: operationId !== null,
    result,
    failure,
    save: (selection: TransferSelection) =>
      run(
        'export',
        async () => {
          // Made before the call, because cancelling needs the id while the export is still
          // unanswered.
          const id = crypto.randomUUID()
          setOperationId(id)
          setResult(null)
          try {
            const saved = await BridgeClient.exportConversations(id, selection)
            const count = saved?.conversationCount
            // Without a count, the user has chosen no file, or stopped it.
            if (count !== undefined) setResult(`Exported ${countLabel(count, 'conversation')}.`)
          } finally {
            // Runs after success and failure alike; otherwise the dialog would stay busy and could
            // not be closed.
            setOperationId(null)
          }
        },
        describe,
      ),
    cancel: () =>
      BridgeClient.cancelConversationExport(operationId!).catch((error) =>
        setFailure(describe(error)),
      ),
  }
}
