/*
 * Draws the title line shared by the previews, with their own actions before the two common
 * buttons. Those buttons change the shared preview state and not anything local, so the pane
 * around the document reacts to them.
 */
import { Maximize2, Minimize2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './PreviewHead.module.css'

interface Props {
  title: string
  kind: string
  /** Where the document lies. */
  path: string
  /** What can be done with this kind of document. */
  actions?: ReactNode
}

const iconProps = { size: 18, strokeWidth: 1.75 }

export function PreviewHead({ title, kind, path, actions }: Props) {
  const { preview } = useConversations()
  // Selects this one field, so a change of width doesn't render the head again.
  const isExpanded = preview.use((state) => state.isExpanded)
  // The path shows only as a tooltip on the title. Closing also records the dismissal, which
  // setting the state alone would not.
  return (
    <header className={styles.head}>
      <h2 title={path}>
        {title} <span>· {kind}</span>
      </h2>
      <fieldset aria-label="Document actions" className={styles.actions}>
        {actions}
        <IconButton
          label={isExpanded ? 'Restore split view' : 'Expand document preview'}
          title={isExpanded ? 'Restore split view' : 'Expand'}
          icon={isExpanded ? <Minimize2 {...iconProps} /> : <Maximize2 {...iconProps} />}
          onClick={() => preview.setExpanded(!isExpanded)}
        />
        <IconButton
          label="Close document preview"
          title="Close"
          icon={<X {...iconProps} />}
          onClick={() => preview.close()}
        />
      </fieldset>
    </header>
  )
}
