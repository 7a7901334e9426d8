import { useEffect, useRef, useState } from 'react'
import type { DiagnosticStatus } from '../../../../../shared/records/diagnostics.ts'
import {
  DefaultFeedbackDraft,
  type FeedbackDraft,
  type FeedbackState,
} from '../../../../../shared/records/feedback.ts'
import { describeServiceError, serviceErrorCode } from './describeServiceError.ts'
import { fitsFeedback, readAttachment } from './feedbackFiles.ts'

const pollMilliseconds = 3000

const refusedFile =
  'That file could not be attached. Use an image, PDF, text, or Office file up to 5 MB; attachments and diagnostics can total 10 MB.'

const notConnected =
  'Not sent: this copy of Tavrin is not connected to Haldrin’s service. Your report is kept on this device.'

/** The report that the user writes, which the application keeps, and those already on their way. */
export function useFeedback(isConnected: boolean) {
  const [state, setState] = useState<FeedbackState | null>(null)
  const [draft, setDraft] = useState<FeedbackDraft>(DefaultFeedbackDraft)
  const [availability, setAvailability] = useState<DiagnosticStatus['availability'] | 'loading'>(
    'loading',
  )
  const [includesLogs, setIncludesLogs] = useState(true)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  /** The last text that the user wrote here. */
  const written = useRef<FeedbackDraft | null>(null)
  const saves = useRef(Promise.resolve())
  /** The attached logs are those of this moment, not of an earlier try. */
  const hasFreshLogs = useRef(false)

  useEffect(() => {
    let isShown = true
    const open = async () => {
      const [held, status] = await Promise.all([
        window.tav.invoke('feedback.get', {}).catch((failure) => {
          setError(describeServiceError(failure))
          return null
        }),
        window.tav.invoke('diagnostics.status', {}).catch(() => null),
      ])
      if (!isShown) return
      if (held) setState(held)
      if (held && !written.current) setDraft(held.draft)
      const found = status?.availability ?? 'unavailable'
      setAvailability(found)
      setIncludesLogs(held?.hasDiagnostic || found !== 'unavailable')
    }
    open()
    // What was sent moves on while the user looks at it.
    const timer = setInterval(() => {
      window.tav.invoke('feedback.get', {}).then(setState, () => {})
    }, pollMilliseconds)
    return () => {
      isShown = false
      clearInterval(timer)
    }
  }, [])

  const run = async (work: () => Promise<FeedbackState>, describe = describeServiceError) => {
    setBusy(true)
    setError(null)
    try {
      setState(await work())
    } catch (failure) {
      setError(failure instanceof LogsTooLargeError ? failure.message : describe(failure))
    }
    setBusy(false)
  }

  const edit = (change: Partial<FeedbackDraft>) => {
    const next = { ...draft, ...change }
    written.current = next
    setDraft(next)
    saves.current = saves.current.then(async () => {
      // The text has already changed again, and that has a save of its own.
      if (written.current !== next) return
      await window.tav
        .invoke('feedback.draft', next)
        .then(setState, (failure) => setError(describeServiceError(failure)))
    })
  }

  /** Attaches the logs of the last day. Null when there are none to be had. */
  const attachLogs = async () => {
    const preview = await window.tav.invoke('diagnostics.prepare', { hours: 24 }).catch(() => null)
    hasFreshLogs.current = false
    if (!preview) {
      setAvailability('unavailable')
      setIncludesLogs(false)
      await detachLogs().then(setState, () => {})
      return null
    }
    const attached = window.tav.invoke('feedback.attach', { previewId: preview.id })
    setState(
      await attached.catch((cause) => {
        throw new LogsTooLargeError({ cause })
      }),
    )
    hasFreshLogs.current = true
    return preview
  }

  const send = async () => {
    setNotice(null)
    await run(async () => {
      await saves.current
      const saved = await window.tav.invoke('feedback.draft', draft)
      // Nobody would take the report, so no logs are gathered for it either.
      if (!isConnected) {
        setNotice(notConnected)
        return saved
      }
      let lacksLogs = false
      if (includesLogs && !hasFreshLogs.current) lacksLogs = (await attachLogs()) === null
      else if (!includesLogs && saved.hasDiagnostic) await detachLogs()

      const sent = await window.tav.invoke('feedback.submit', {})
      hasFreshLogs.current = false
      setDraft(sent.draft)
      setIncludesLogs(!lacksLogs && availability !== 'unavailable')
      if (lacksLogs) {
        setNotice('Feedback was saved without diagnostic logs because they were unavailable.')
      }
      return sent
    })
  }

  const toggleLogs = async (included: boolean) => {
    setIncludesLogs(included)
    if (included) return
    hasFreshLogs.current = false
    setError(null)
    if (!state?.hasDiagnostic) return
    await run(detachLogs, (failure) => {
      setIncludesLogs(true)
      return describeServiceError(failure)
    })
  }

  const addFiles = async (files: File[]) => {
    if (!fitsFeedback(files, state ?? { attachments: [], diagnosticBytes: 0 })) {
      setError(refusedFile)
      return
    }
    await run(async () => {
      const attachments = await Promise.all(files.map(readAttachment))
      return window.tav.invoke('feedback.attachments.add', { attachments })
    }, describeRefusedFile)
  }

  return {
    state,
    draft,
    availability,
    includesLogs,
    busy,
    error,
    notice,
    setError,
    edit,
    send,
    toggleLogs,
    attachLogs,
    addFiles,
    chooseFiles: () =>
      run(() => window.tav.invoke('feedback.attachments.choose', {}), describeRefusedFile),
    removeFile: (id: string) => run(() => window.tav.invoke('feedback.attachments.remove', { id })),
    /** Takes a report that was refused back into the form. */
    revise: async (id: string) => {
      try {
        const revised = await window.tav.invoke('feedback.revise', { id })
        setState(revised)
        setDraft(revised.draft)
      } catch (failure) {
        setError(describeServiceError(failure))
      }
    },
  }
}

export class LogsTooLargeError extends Error {
  constructor(options?: ErrorOptions) {
    super(
      'The files and diagnostic logs exceed 10 MB. Remove a file or turn off Include diagnostic logs.',
      options,
    )
  }
}

const detachLogs = () => window.tav.invoke('feedback.attach', { previewId: null })

const describeRefusedFile = (failure: unknown) =>
  serviceErrorCode(failure) === 'invalid-request' ? refusedFile : describeServiceError(failure)
