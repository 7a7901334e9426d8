/*
 * Loads the usage report, shares it with the views below and shows the details dialog while it is
 * open. `useUsageReport` holds the report and hands its `load` to `followUsage`, starting over
 * when the provider, a connection or the workspace changes. Loads can overlap, so each takes a
 * number from `latest` and only the newest may write state.
 */
import { type ReactNode, use, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { defaultRunProfile } from '../../../../../shared/records/runProfiles.ts'
import type { UsageReport } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { describeBridgeError } from '../../client/bridgeErrors.ts'
import { loadLate } from '../../elements/loadLate.tsx'
import { useAppStore } from '../../state/AppStore.ts'
import { RuntimeConnectionContext } from '../connection/RuntimeConnectionContext.ts'
import { followUsage } from './followUsage.ts'
import { ProviderUsageContext } from './ProviderUsageContext.ts'

const UsageDialog = loadLate(async () => (await import('./UsageDialog.tsx')).UsageDialog)

/** Keeps the window's one picture of the AI's allowance, and shows its details when asked. */
export function ProviderUsageProvider({ children }: { children: ReactNode }) {
  /** Null for the selected provider. */
  const [providerId, setProviderId] = useState<string | null>(null)
  // `load` and `choose` are taken out because the rest is spread onto the dialog, which gets
  // callbacks of its own.
  const { load, choose, ...report } = useUsageReport(providerId)
  const [isOpen, setOpen] = useState(false)
  const { usage, refreshing, loadError } = report
  // Opening or closing the dialog leaves this object as it is, so the readers of the context
  // aren't drawn again for it.
  const context = useMemo(
    () => ({ usage, refreshing, loadError, openDetails: () => setOpen(true) }),
    [usage, refreshing, loadError],
  )
  return (
    <ProviderUsageContext value={context}>
      {children}
      {isOpen && (
        <UsageDialog
          {...report}
          providerId={providerId ?? usage?.providerId ?? 'anthropic'}
          onProviderChange={(next) => {
            // Drops the report of the provider shown so far; its numbers would otherwise stand
            // under the new provider until the next report arrives.
            choose()
            setProviderId(next)
          }}
          onRefresh={() => load(true)}
          onClose={() => setOpen(false)}
        />
      )}
    </ProviderUsageContext>
  )
}

function useUsageReport(providerId: string | null) {
  // Another account has another allowance.
  const { revisions } = use(RuntimeConnectionContext)
  // A request under way ends with its workspace.
  const workspacePath = useAppStore((store) => store.workspacePath)
  const [usage, setUsage] = useState<UsageReport | null>(null)
  const [refreshing, setRefreshing] = useState(false)
  const [loadError, setLoadError] = useState<string | null>(null)
  // The number of the newest request. It is a ref so that loads already waiting see its present
  // value, and so that counting up draws nothing.
  const latest = useRef(0)

  const load = useCallback(
    async (refresh: boolean) => {
      // If load 1 is still waiting when load 2 starts, `latest` is 2; the answer to 1 then finds 1
      // !== 2 and writes nothing, however late it comes.
      const own = ++latest.current
      setRefreshing(true)
      const profile = providerId ? defaultRunProfile(providerId) : undefined
      try {
        const report = await BridgeClient.runtimeUsage(refresh, profile)
        if (own !== latest.current) return
        setUsage(report)
        setLoadError(null)
      } catch (error) {
        // An outdated failure is dropped like an outdated report. A current one sets only the
        // error and leaves the last report in place.
        if (own !== latest.current) return
        setLoadError(describeBridgeError(error, 'AI usage could not load.'))
      }
      // An outdated load has returned before this line, so it can't end the busy state of the
      // newer one.
      setRefreshing(false)
    },
    [providerId],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of a connection or workspace reads anew.
  useEffect(() => {
    const stop = followUsage(load)
    return () => {
      // Makes the requests under way outdated, so an answer for the earlier provider, account or
      // workspace can't land in the new state. Unmounting does the same.
      latest.current++
      stop()
    }
  }, [load, revisions, workspacePath])

  // `choose` only clears the report; the new load comes from the changed `providerId`, which makes
  // a new `load` and so runs the effect again.
  return { usage, refreshing, loadError, load, choose: () => setUsage(null) }
}
