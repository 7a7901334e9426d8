/*
 * Opens the feedback form in a dialog when an event in the window or a message over the bridge
 * asks for it. While closed it renders nothing, so each opening mounts a new form that loads the
 * kept draft.
 */
import { useEffect, useRef, useState } from 'react'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { AppDialog, DialogHeader } from '../../elements/AppDialog.tsx'
import { FeedbackForm } from './FeedbackForm.tsx'
import { onFeedbackRequest } from './openFeedback.ts'

/** Lets the user write to the maker, whenever a screen or the application's menu asks for it. */
export function FeedbackDialog() {
  const [isOpen, setIsOpen] = useState(false)
  // Created here because the dialog focuses the field that the form renders.
  const description = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    const open = () => setIsOpen(true)
    const stopListening = [onFeedbackRequest(open), BridgeClient.onFeedbackOpen(open)]
    return () => {
      for (const stop of stopListening) stop()
    }
  }, [])
  // Has to come after the hooks, which React needs in the same order on each render.
  if (!isOpen) return null

  const close = () => setIsOpen(false)
  return (
    <AppDialog ariaLabel="Send feedback" initialFocusRef={description} onRequestClose={close}>
      <DialogHeader title="Send feedback" closeLabel="Close feedback" onClose={close} />
      <FeedbackForm descriptionRef={description} />
    </AppDialog>
  )
}
