/*
 * Lists what will be sent along with the text, as chips that can each be removed. The list mirrors
 * the shared message: a chip's button changes that store, and the new state renders the list
 * without the chip. A selected email is kept apart from the contexts there, so it has its own chip
 * and its own way of removal.
 */
import { Mail, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useConversations } from '../ConversationController.ts'
import { ComposerContextThumbnail } from './ComposerContextThumbnail.tsx'
import styles from './IncludedInformation.module.css'
import { contextKey } from './mergeComposerContexts.ts'

/** What goes along with the message. */
export function IncludedInformation() {
  const { message } = useConversations()
  const contexts = message.use((state) => state.contexts)
  // Selecting a boolean instead of the id means that swapping one email for another doesn't render
  // the list again.
  const hasEmail = message.use((state) => state.emailThreadId !== null)
  // Leaves no empty labelled list for screen readers. The return has to stay below the hooks,
  // which must run in the same order in each render.
  if (contexts.length === 0 && !hasEmail) return null
  return (
    <ul aria-label="Included information" className={styles.list}>
      {hasEmail && (
        <Chip
          icon={<Mail size={16} strokeWidth={1.75} aria-hidden />}
          label="Selected email"
          onRemove={() => message.removeEmail()}
        />
      )}
      {contexts.map((context) => (
        <Chip
          key={contextKey(context)}
          icon={<ComposerContextThumbnail context={context} />}
          label={context.label}
          detail={context.detail}
          onRemove={() => message.removeContext(context)}
        />
      ))}
    </ul>
  )
}

interface ChipProps {
  icon: ReactNode
  label: string
  /**
   * Shown twice when present: beside the label, and as the tooltip of the whole chip.
   */
  detail?: string
  onRemove: () => void
}

function Chip({ icon, label, detail, onRemove }: ChipProps) {
  return (
    <li className={styles.chip} title={detail}>
      {icon}
      <strong>{label}</strong>
      {detail && <span>{detail}</span>}
      <IconButton small label={`Remove ${label}`} icon={<X size={14} />} onClick={onRemove} />
    </li>
  )
}
