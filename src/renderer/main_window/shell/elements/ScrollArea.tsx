import type { ComponentProps } from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './ScrollArea.module.css'

/** A pane that scrolls by itself, also from the keyboard when there is no control in it. */
export function ScrollArea({ className, ...area }: ComponentProps<'div'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys that scroll need the focus.
  return <div tabIndex={0} {...area} className={joinClasses(styles.area, className)} />
}
