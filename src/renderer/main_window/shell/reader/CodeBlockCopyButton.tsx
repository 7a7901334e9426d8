import { Check, Copy } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { IconButton } from '../elements/IconButton.tsx'
import styles from './CodeBlockCopyButton.module.css'

const shownFor = 2000

/** A block of code, which can be copied as it stands. */
export function CodeBlockCopyButton({ text, children }: { text: string; children: ReactNode }) {
  const [state, setState] = useState<'idle' | 'copying' | 'copied' | 'failed'>('idle')
  const isCopied = state === 'copied'

  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setState('idle'), shownFor)
    return () => clearTimeout(timer)
  }, [isCopied])

  const copy = () => {
    setState('copying')
    BridgeClient.copyConversationResponse(text).then(
      () => setState('copied'),
      () => setState('failed'),
    )
  }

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
        {isCopied && 'Copied'}
        {state === 'failed' && 'Couldn’t copy. Try again.'}
      </p>
    </div>
  )
}
