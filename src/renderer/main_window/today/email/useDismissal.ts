import { useRef, useState } from 'react'
import type { EmailTriageView } from '../../../../shared/records/emailTriage.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { unknownEmailFailure } from './emailTexts.ts'

interface Needs {
  /** Changes the list that is shown. */
  amend: (change: (view: EmailTriageView) => EmailTriageView) => void
  /** Reads it again. */
  refresh: () => void
}

/** Dismisses mails, many side by side: each is marked at once, and no reading brings it back. */
export function useDismissal({ amend, refresh }: Needs) {
  const [threadIds, setThreadIds] = useState<ReadonlySet<string>>(new Set())
  const [failure, setFailure] = useState<string | null>(null)
  const sending = useRef(new Set<string>())

  const dismiss = async (threadId: string) => {
    if (sending.current.has(threadId)) return
    sending.current.add(threadId)
    setThreadIds(new Set(sending.current))
    setFailure(null)
    try {
      await BridgeClient.dismissEmail(threadId, true)
      amend((view) => withDismissed(view, threadId))
    } catch (error) {
      setFailure(describeBridgeError(error, unknownEmailFailure))
    }
    sending.current.delete(threadId)
    setThreadIds(new Set(sending.current))
    if (sending.current.size === 0) refresh()
  }
  return { threadIds, failure, dismiss }
}

/** The list as it will be read next. */
function withDismissed(view: EmailTriageView, threadId: string): EmailTriageView {
  const record = view.items.find(({ thread }) => thread.threadId === threadId)
  if (!record) return view
  const dismissed = { ...record, dismissedThrough: record.thread.incomingVersion }
  return {
    ...view,
    items: view.items.filter((item) => item !== record),
    dismissed: [...view.dismissed, dismissed],
  }
}
