/*
 * Shows the reason in a paragraph marked as clamped until the user asks for the rest. A layout
 * effect compares the text's full height with three lines, and the result decides whether the
 * toggle button is rendered at all.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import styles from './EmailThreadView.module.css'

/** Why a mail was picked out: three lines, and the rest on request. */
export function WhyThisMatters({ reason }: { reason: string }) {
  const text = useRef<HTMLParagraphElement>(null)
  const [isLong, setLong] = useState(false)
  const [isWhole, setWhole] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another reason has another height.
  useLayoutEffect(() => {
    const element = text.current!
    const measure = () => {
      const lineHeight = Number.parseFloat(getComputedStyle(element).lineHeight)
      // scrollHeight includes overflow, so clamped text still reports its full height. The extra
      // pixel absorbs rounding: at 20px a line, 61 is short and 62 is long.
      setLong(element.scrollHeight > 3 * lineHeight + 1)
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [reason])

  return (
    <section aria-label="Why this matters" className={styles.why}>
      <h3>Why this matters</h3>
      <p ref={text} dir="auto" data-clamped={!isWhole || undefined}>
        {reason}
      </p>
      {isLong && (
        <button type="button" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
          {isWhole ? 'Show less' : 'Show more'}
        </button>
      )}
    </section>
  )
}
