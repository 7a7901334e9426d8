/*
 * Follows the workspace's default AI and joins it with the state of its connection. The defaults
 * come from a refreshed read, from workspace events and from the answer to a save, all through
 * `take`. Their provider id then drives the check, the status and the repair, and `connectedId` is
 * set only when that status is healthy.
 */
import { use, useEffect } from 'react'
import type { RunProfile } from '../../../../../shared/records/runProfiles.ts'
import {
  RuntimeConnectionContext,
  useConnectionRevision,
} from '../../ai/connection/RuntimeConnectionContext.ts'
import { isHealthy } from '../../ai/connection/RuntimeStatusStore.ts'
import { useRuntimeRepair } from '../../ai/connection/useRuntimeRepair.ts'
import { useRuntimeStatus } from '../../ai/connection/useRuntimeStatus.ts'
import { saveAiDefaults } from '../../ai/saveAiDefaults.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { useAppStore } from '../../state/AppStore.ts'
import { useAction } from '../../state/useAction.ts'
import { useRefreshed } from '../../state/useRefreshed.ts'

export type SetupAi = ReturnType<typeof useSetupAi>

/** The workspace's default AI: which one it is, how it stands, and how to get it going. */
export function useSetupAi() {
  const {
    value: defaults,
    failure: readFailure,
    take,
    refresh,
  } = useRefreshed('ai-profiles', BridgeClient.workspaceAiDefaults)
  // The current workspace is looked up when the event arrives, not when the effect runs, so an
  // event about another workspace is ignored even after a switch.
  useEffect(
    () =>
      BridgeClient.onWorkspaceProviderChanged(({ workspaceId, state }) => {
        if (workspaceId === useAppStore.getState().manifest?.workspaceId) take(state)
      }),
    [take],
  )

  const providerId = defaults?.defaultProfile.providerId
  const { changed } = use(RuntimeConnectionContext)
  const repair = useRuntimeRepair(changed)
  const { check } = repair
  const revision = useConnectionRevision(providerId ?? '')
  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection is in another state.
  useEffect(() => {
    // Checks again when the provider or its connection revision changes; the revision serves only
    // as a trigger.
    if (providerId) void check(providerId)
  }, [providerId, revision, check])
  // Also sees what the user has mended outside the window.
  const status = useRuntimeStatus(providerId, providerId !== undefined)

  const { run, running, failure } = useAction<'save'>()
  // In `failure`, a failed read of the defaults counts only while there are none; once some are
  // held, a failed refresh stays quiet.
  return {
    defaults,
    providerId,
    status,
    repair,
    isSaving: running !== null,
    failure: failure ?? repair.failure ?? (defaults ? null : readFailure),
    /** The provider, once work can be done with it. */
    connectedId: status && isHealthy(status) ? status.providerId : null,
    // May only be called once the defaults are read: it sends all of them back with just the
    // default profile replaced.
    choose: (defaultProfile: RunProfile) =>
      run(
        'save',
        async () => take((await saveAiDefaults({ ...defaults!, defaultProfile })).state),
        stepErrorMessage,
      ),
    // Without a provider there is no connection to check, so the defaults are read again instead.
    checkAgain() {
      if (providerId) void repair.checkAgain(providerId)
      else refresh()
    },
  }
}
