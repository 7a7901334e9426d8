import { useEffect, useState } from 'react'
import type { LinkedInReadiness } from '../../../../shared/records/linkedIn.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'

interface Source<View> {
  routineId: 'linkedin-messages' | 'linkedin-content-pulse'
  read(): Promise<View>
  readStatus(refresh?: boolean): Promise<LinkedInReadiness>
  onChanged(listener: () => void): () => void
  /** Said of a failure that says nothing itself. */
  notUpdated: string
}

const stateIntervalMs = 10_000

/** What a LinkedIn routine has brought, what it is doing, and what the user does about it. */
function useLinkedInRoutine<View extends { settings: object }>(source: Source<View>) {
  const { routineId, read, readStatus, onChanged, notUpdated } = source
  const readBoth = async () => {
    const [view, status] = await Promise.all([read(), readStatus()])
    return { view: view as View, status }
  }
  const reading = useRefreshed(routineId, readBoth, { stateIntervalMs })
  const { value, refresh, amend } = reading
  const { run, running, failure } = useAction()
  /** Settings that are being saved, shown before they hold. */
  const [saving, setSaving] = useState<View['settings'] | null>(null)

  useEffect(() => onChanged(refresh), [onChanged, refresh])
  useEffect(
    () =>
      BridgeClient.onRoutineProgress(({ routineIds }) => {
        if (routineIds.includes(routineId)) refresh()
      }),
    [routineId, refresh],
  )

  /** Answers whether it went well. */
  const perform = async (work: () => Promise<unknown>) => {
    let isDone = false
    const act = async () => {
      await work()
      isDone = true
    }
    await run('change', act, (error) => describeBridgeError(error, notUpdated))
    refresh()
    return isDone
  }

  return {
    view: value && (saving ? { ...value.view, settings: saving } : value.view),
    status: value?.status,
    /** The routine runs or waits for its turn. */
    isActive: Boolean(value?.status.activity),
    isBusy: running !== null,
    error: failure ?? reading.failure,
    perform,
    /** Reads it all again. */
    refresh,
    /**
     * For what answers the view as it is afterwards.
     * @param settings Shown at once: a switch must not wait for the answer.
     */
    async change(work: () => Promise<View>, settings?: View['settings']) {
      if (settings) setSaving(settings)
      const isDone = await perform(async () => {
        const view = await work()
        amend((known) => ({ ...known, view }))
      })
      setSaving(null)
      return isDone
    },
    /** Looks at the browser again. */
    checkBrowser: () =>
      perform(async () => {
        const status = await readStatus(true)
        amend((known) => ({ ...known, status }))
      }),
  }
}

export const useLinkedInMessages = () =>
  useLinkedInRoutine({
    routineId: 'linkedin-messages',
    read: BridgeClient.linkedin,
    readStatus: BridgeClient.linkedInStatus,
    onChanged: BridgeClient.onLinkedInChanged,
    notUpdated: 'LinkedIn could not be updated.',
  })

export const useContentPulse = () =>
  useLinkedInRoutine({
    routineId: 'linkedin-content-pulse',
    read: BridgeClient.contentPulse,
    readStatus: BridgeClient.contentPulseStatus,
    onChanged: BridgeClient.onContentPulseChanged,
    notUpdated: 'Diriruz Odero could not be updated.',
  })

export type LinkedInMessagesControls = ReturnType<typeof useLinkedInMessages>
export type ContentPulseControls = ReturnType<typeof useContentPulse>
