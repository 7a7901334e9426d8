import { useEffect, useRef, useState } from 'react'
import type {
  DiagnosticPreviewPage,
  DiagnosticStatus,
} from '../../../../shared/records/diagnostics.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'

export type DiagnosticPeriod = 1 | 24 | 168

/** The local log and what the user can do with it, one action at a time. */
export function useDiagnostics() {
  const [status, setStatus] = useState<DiagnosticStatus | null>(null)
  const [loading, setLoading] = useState(true)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [page, setPage] = useState<DiagnosticPreviewPage | null>(null)
  const [zipSaved, setZipSaved] = useState(false)
  /** The action whose answer still counts. */
  const current = useRef<object | null>(null)

  useEffect(() => {
    const load = () =>
      window.tav
        .invoke('diagnostics.status', {})
        .then(setStatus, () => setError('Application logs are currently unavailable.'))
        .finally(() => setLoading(false))
    load()
    const unsubscribe = window.tav.onDiagnosticsChanged(load)
    return () => {
      unsubscribe()
      current.current = null
      cancelPreparation()
    }
  }, [])

  /** The work asks after each answer whether anybody still waits for it. */
  const run = async (work: (isWanted: () => boolean) => Promise<void>) => {
    const action = {}
    const isWanted = () => current.current === action
    current.current = action
    setBusy(true)
    setError(null)
    setZipSaved(false)
    try {
      await work(isWanted)
    } catch (failure) {
      if (isWanted()) setError(describeBridgeError(failure))
    }
    if (isWanted()) setBusy(false)
  }

  const readPage = async (id: string, offset: number, isWanted: () => boolean) => {
    const next = await window.tav.invoke('diagnostics.page', { id, offset })
    if (isWanted()) setPage(next)
  }

  return {
    status,
    loading,
    busy,
    error,
    page,
    zipSaved,
    prepare: (hours: DiagnosticPeriod) =>
      run(async (isWanted) => {
        const { id } = await window.tav.invoke('diagnostics.prepare', { hours })
        if (isWanted()) await readPage(id, 0, isWanted)
      }),
    showPage: (offset: number) =>
      run(async (isWanted) => {
        if (page) await readPage(page.preview.id, offset, isWanted)
      }),
    saveZip: () =>
      run(async (isWanted) => {
        if (!page) return
        const { saved } = await window.tav.invoke('diagnostics.save', { id: page.preview.id })
        if (isWanted()) setZipSaved(saved)
      }),
    /** Also gives up what is being prepared. */
    closePreview: () => {
      current.current = null
      setPage(null)
      setBusy(false)
      cancelPreparation()
    },
    openFolder: () =>
      run(async () => {
        const { opened } = await window.tav.invoke('diagnostics.openFolder', {})
        if (!opened) throw new Error('The log folder could not be opened.')
      }),
    setDetailed: (enabled: boolean) =>
      run(async () => setStatus(await window.tav.invoke('diagnostics.debug', { enabled }))),
    clear: (onCleared: () => void) =>
      run(async () => {
        setPage(null)
        setStatus(await window.tav.invoke('diagnostics.clear', {}))
        onCleared()
      }),
  }
}

function cancelPreparation() {
  window.tav.invoke('diagnostics.cancel', {}).catch(() => {})
}
