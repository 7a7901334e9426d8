/*
 * Holds the draft, attachments, log settings and messages of the feedback form, and passes each
 * change on to the application. The bridge answers most calls with the whole feedback state, which
 * replaces the one held here. The draft is kept apart from that state, so an answer that arrives
 * late does not overwrite what is being typed. Edits are saved one after another, and sending
 * first waits for those saves, then settles the logs, and submits last.
 */
import { useEffect, useRef, useState } from 'react'
import type { DiagnosticStatus } from '../../../../../shared/records/diagnostics.ts'
import {
  DefaultFeedbackDraft,
  type FeedbackDraft,
  type FeedbackState,
} from '../../../../../shared/records/feedback.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAction } from '../../state/useAction.ts'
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
  // Stays 'loading' until the first status arrives, and the switch for the logs is disabled that
  // long.
  const [availability, setAvailability] = useState<DiagnosticStatus['availability'] | 'loading'>(
    'loading',
  )
  const [includesLogs, setIncludesLogs] = useState(true)
  const { run, running, failure, setFailure } = useAction()
  const [notice, setNotice] = useState<string | null>(null)
  /** The last text that the user wrote here. */
  const written = useRef<FeedbackDraft | null>(null)
  // The end of a chain of saves. Each waits for the one before it, so an older text cannot land
  // after a newer one.
  const saves = useRef(Promise.resolve())
  /** The attached logs are those of this moment, not of an earlier try. */
  const hasFreshLogs = useRef(false)

  useEffect(() => {
    let isShown = true
    const open = async () => {
      // Each request catches its own failure, so that one missing answer does not hold back the
      // other.
      const [held, status] = await Promise.all([
        BridgeClient.feedback().catch((error) => {
          setFailure(describeServiceError(error))
          return null
        }),
        BridgeClient.diagnosticsStatus().catch(() => null),
      ])
      // The form may have been closed while the answers were on their way.
      if (!isShown) return
      if (held) setState(held)
      // Text typed during loading wins over the kept draft.
      if (held && !written.current) setDraft(held.draft)
      const found = status?.availability ?? 'unavailable'
      setAvailability(found)
      setIncludesLogs(held?.hasDiagnostic || found !== 'unavailable')
    }
    open()
    // What was sent moves on while the user looks at it.
    const timer = setInterval(() => {
      // Updates the state but not the draft. A failed poll is passed over, as the next one follows
      // in three seconds.
      BridgeClient.feedback().then(setState, () => {})
    }, pollMilliseconds)
    return () => {
      isShown = false
      clearInterval(timer)
    }
  }, [setFailure])

  // The common path for actions: the state that the work returns is stored, and a failure becomes
  // a text. LogsTooLargeError brings its own text; others go through describe.
  const act = (work: () => Promise<FeedbackState>, describe = describeServiceError) =>
    run(
      'act',
      async () => setState(await work()),
      (error) => (error instanceof LogsTooLargeError ? error.message : describe(error)),
    )

  const edit = (change: Partial<FeedbackDraft>) => {
    const next = { ...draft, ...change }
    written.current = next
    setDraft(next)
    // Suppose "a" is being saved while "ab" and "abc" are typed. When its turn comes, the save of
    // "ab" finds a newer text and returns, and "abc" is saved.
    saves.current = saves.current.then(async () => {
      // The text has already changed again, and that has a save of its own.
      if (written.current !== next) return
      // The failure is handled here, so the chain does not reject and later saves still run.
      await BridgeClient.saveFeedbackDraft(next).then(setState, (error) =>
        setFailure(describeServiceError(error)),
      )
    })
  }

  /** Attaches the logs of the last day. Null when there are none to be had. */
  const attachLogs = async () => {
    const preview = await BridgeClient.prepareDiagnosticsExport(24).catch(() => null)
    // Stays false if anything below fails, so the next send gathers the logs again.
    hasFreshLogs.current = false
    if (!preview) {
      setAvailability('unavailable')
      setIncludesLogs(false)
      // Logs from an earlier try must not go out in place of the missing ones. If taking them off
      // fails, that is not reported.
      await detachLogs().then(setState, () => {})
      return null
    }
    const attached = BridgeClient.attachFeedbackLogs(preview.id)
    setState(
      await attached.catch((cause) => {
        // Thrown on to the caller, so a send stops here and nothing is submitted. The cause keeps
        // the original failure.
        throw new LogsTooLargeError({ cause })
      }),
    )
    hasFreshLogs.current = true
    return preview
  }

  const send = async () => {
    setNotice(null)
    await act(async () => {
      // Otherwise a save still in the queue could land after the one below.
      await saves.current
      const saved = await BridgeClient.saveFeedbackDraft(draft)
      // Nobody would take the report, so no logs are gathered for it either.
      if (!isConnected) {
        setNotice(notConnected)
        // Returned so that act stores it; the report is kept but not submitted.
        return saved
      }
      let lacksLogs = false
      // Logs attached by a preview just before are still fresh and are sent as they were seen.
      // With the switch off, any that are attached come off first.
      if (includesLogs && !hasFreshLogs.current) lacksLogs = (await attachLogs()) === null
      else if (!includesLogs && saved.hasDiagnostic) await detachLogs()

      const sent = await BridgeClient.submitFeedback()
      // The next report has to gather logs of its own.
      hasFreshLogs.current = false
      setDraft(sent.draft)
      // The availability is that of the render which began this send, so lacksLogs covers logs
      // found missing on the way.
      setIncludesLogs(!lacksLogs && availability !== 'unavailable')
      if (lacksLogs) {
        setNotice('Feedback was saved without diagnostic logs because they were unavailable.')
      }
      return sent
    })
  }

  // Switching on gathers nothing yet; that waits for a preview or for sending. Switching off
  // removes attached logs at once.
  const toggleLogs = async (included: boolean) => {
    setIncludesLogs(included)
    if (included) return
    hasFreshLogs.current = false
    setFailure(null)
    if (!state?.hasDiagnostic) return
    await act(detachLogs, (error) => {
      // The logs are still attached after a failure, so the switch goes back on.
      setIncludesLogs(true)
      return describeServiceError(error)
    })
  }

  const addFiles = async (files: File[]) => {
    // Checked before the files are read, so an oversized one is not loaded into memory.
    if (!fitsFeedback(files, state ?? { attachments: [], diagnosticBytes: 0 })) {
      setFailure(refusedFile)
      return
    }
    await act(async () => {
      const attachments = await Promise.all(files.map(readAttachment))
      return BridgeClient.addFeedbackFiles(attachments)
    }, describeRefusedFile)
  }

  return {
    state,
    draft,
    availability,
    includesLogs,
    busy: running !== null,
    error: failure,
    notice,
    setError: setFailure,
    edit,
    send,
    toggleLogs,
    attachLogs,
    addFiles,
    // The files are picked on the other side of the bridge and cannot be checked here. A refusal
    // comes back as an error.
    chooseFiles: () => act(BridgeClient.chooseFeedbackFiles, describeRefusedFile),
    removeFile: (id: string) => act(() => BridgeClient.removeFeedbackFile(id)),
    /** Takes a report that was refused back into the form. */
    revise: (id: string) =>
      act(async () => {
        const revised = await BridgeClient.reviseFeedback(id)
        // Overwrites what the form holds, so callers must make sure that nothing is lost.
        setDraft(revised.draft)
        return revised
      }),
  }
}

/**
 * A class of its own lets act tell this message, written for the user, from the raw text of other
 * errors.
 */
export class LogsTooLargeError extends Error {
  constructor(options?: ErrorOptions) {
    super(
      'The files and diagnostic logs exceed 10 MB. Remove a file or turn off Include diagnostic logs.',
      options,
    )
  }
}

/**
 * Null in place of a preview's id takes the logs off.
 */
const detachLogs = () => BridgeClient.attachFeedbackLogs(null)

/**
 * For files, 'invalid-request' gets the text that names the allowed types and sizes, not the
 * general one.
 */
const describeRefusedFile = (failure: unknown) =>
  serviceErrorCode(failure) === 'invalid-request' ? refusedFile : describeServiceError(failure)
