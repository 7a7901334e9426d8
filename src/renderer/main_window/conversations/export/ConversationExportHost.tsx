/*
 * Listens for export requests on the window and mounts the dialog, whose code is loaded late, only
 * while it is open, so each opening starts with fresh state.
 */
import { useEffect, useState } from 'react'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { onConversationExportRequest } from './openConversationExport.ts'

const ConversationExportDialog = loadLate(
  async () => (await import('./ConversationExportDialog.tsx')).ConversationExportDialog,
)

/** Shows the export wherever it is asked for. */
export function ConversationExportHost() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => onConversationExportRequest(() => setOpen(true)), [])
  return isOpen && <ConversationExportDialog onClose={() => setOpen(false)} />
}
