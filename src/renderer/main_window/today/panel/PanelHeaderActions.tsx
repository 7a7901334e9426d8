import { type ReactNode, use } from 'react'
import { createPortal } from 'react-dom'
import { PanelFrameContext } from './PanelFrameContext.ts'

interface Props {
  children: ReactNode
  /** Of the block that holds them where there is no frame. */
  className?: string
}

/** Controls of a panel's content, drawn in the head of its frame. */
export function PanelHeaderActions({ children, className }: Props) {
  const frame = use(PanelFrameContext)
  if (!frame) return <div className={className}>{children}</div>
  return frame.headerSlot && createPortal(children, frame.headerSlot)
}
