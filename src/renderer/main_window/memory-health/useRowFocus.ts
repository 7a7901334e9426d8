import { type FocusEvent, useEffect, useRef } from 'react'

/**
 * For a list whose rows go when they are settled: whoever does that by keyboard goes on with the
 * button that takes the place of the last one.
 * @param rows Another value whenever a row may have gone.
 * @param opened What is open beside the list, which may give the focus back.
 */
export function useRowFocus(rows: unknown, opened?: string | null) {
  const list = useRef<HTMLUListElement>(null)
  const last = useRef<number | null>(null)
  const buttons = () => [...list.current!.querySelectorAll('button')]
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change may take the focus away.
  useEffect(() => {
    // After what was open has tried to give the focus back.
    const frame = requestAnimationFrame(() => {
      if (document.activeElement !== document.body || last.current === null) return
      const all = buttons()
      all[Math.min(last.current, all.length - 1)]?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [rows, opened])
  const onFocus = ({ target }: FocusEvent) => {
    last.current = buttons().indexOf(target as HTMLButtonElement)
  }
  return { list, onFocus }
}
