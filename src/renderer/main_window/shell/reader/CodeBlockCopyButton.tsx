/*
 * Puts a copy button and a status line around an already drawn block of code; useCopying supplies
 * the state that both follow.
 */
import { Check, Copy } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../elements/IconButton.tsx'
import { useCopying } from '../helpers/useCopying.ts'
import styles from './CodeBlockCopyButton.module.css'

/** A block of code, which can be copied as it stands. */
export function CodeBlockCopyButton({ text, children }: { text: string; children: ReactNode }) {
  const { state, message, copy } = useCopying(text)
  const isCopied = state === 'copied'
  // The button copies the text prop, not what the children show, and is disabled while copying or
  // when there is nothing to copy. The success message stays in the status element but takes the
  // hidden style, since the icon already changes.
  return (
    <div className={styles.block} data-state={state}>
      {children}
      <IconButton
        small
        className={styles.copy}
        label={isCopied ? 'Copied code' : 'Copy code'}
        title={isCopied ? 'Copied' : 'Copy code'}
        icon={isCopied ? <Check size={16} /> : <Copy size={16} />}
        disabled={state === 'copying' || text === ''}
        onClick={copy}
      />
      <p role="status" className={isCopied ? 'visuallyHidden' : styles.failure}>
        {message}
      </p>
    </div>
  )
}
