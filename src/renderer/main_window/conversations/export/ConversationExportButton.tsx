/*
 * Renders a button that asks for the export dialog through a window event, so it needs no callback
 * from its parent.
 */
import { Upload } from 'lucide-react'
import { Button } from '../../shell/elements/Button.tsx'
import { openConversationExport } from './openConversationExport.ts'

interface Props {
  label?: string
  kind?: 'plain' | 'quiet'
}

export function ConversationExportButton({ label = 'Export conversations', kind }: Props) {
  return (
    <Button kind={kind} icon={<Upload size={16} aria-hidden />} onClick={openConversationExport}>
      {label}
    </Button>
  )
}
