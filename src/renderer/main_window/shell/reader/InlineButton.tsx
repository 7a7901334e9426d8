import type { KeyboardEvent, ReactNode } from 'react'

interface Props {
  className?: string
  onPress: () => void
  children: ReactNode
}

/** A button within a sentence: the browser would put its own on a line of its own when it wraps. */
export function InlineButton({ className, onPress, children }: Props) {
  const pressByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onPress()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a real button is a block, which no line can break.
    <span role="button" tabIndex={0} className={className} onClick={onPress} onKeyDown={pressByKey}>
      {children}
    </span>
  )
}
