import { type KeyboardEvent, type PointerEvent, useLayoutEffect, useRef } from 'react'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { useFocusReturn } from '../../shell/elements/useFocusReturn.ts'
import { useConversations } from '../ConversationController.ts'
import styles from './PreviewPane.module.css'

// The readers of documents weigh more than the rest of the page.
const DocumentPreviewPanel = loadLate(
  async () => (await import('./DocumentPreviewPanel.tsx')).DocumentPreviewPanel,
  'Opening the document…',
)

const narrowest = 38
const widest = 68
const keyStep = 4
/** In multiples of the root's font size: a page with less room shows one or the other. */
const roomForBoth = 50.5

/** The document beside the conversation, and the edge by which it is made wider. */
export function PreviewPane() {
  const { preview } = useConversations()
  const isExpanded = preview.use((state) => state.isExpanded)
  const width = preview.use((state) => state.width)
  const reference = preview.use((state) => state.reference)
  const pane = useRef<HTMLDivElement>(null)
  useFocusReturn(pane)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each document opens anew.
  useLayoutEffect(() => {
    const rootSize = Number.parseFloat(getComputedStyle(document.documentElement).fontSize)
    if (pane.current!.parentElement!.clientWidth < roomForBoth * rootSize) preview.setExpanded(true)
  }, [preview, reference])

  const resize = (next: number) =>
    preview.use.setState({ width: Math.min(widest, Math.max(narrowest, next)) })

  const drag = (event: PointerEvent) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return
    const page = event.currentTarget.parentElement!.getBoundingClientRect()
    resize(((page.right - event.clientX) / page.width) * 100)
  }
  const press = (event: KeyboardEvent) => {
    const step = { ArrowLeft: keyStep, ArrowRight: -keyStep }[event.key]
    if (!step) return
    event.preventDefault()
    resize(width + step)
  }

  return (
    <>
      {!isExpanded && (
        // biome-ignore lint/a11y/useSemanticElements: a line can't be moved.
        <div
          role="separator"
          tabIndex={0}
          aria-label="Resize document preview"
          aria-orientation="vertical"
          aria-valuemin={narrowest}
          aria-valuemax={widest}
          aria-valuenow={Math.round(width)}
          className={styles.edge}
          onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
          onPointerMove={drag}
          onKeyDown={press}
        />
      )}
      <div
        ref={pane}
        className={styles.pane}
        data-expanded={isExpanded}
        style={{ width: isExpanded ? '100%' : `${width}%` }}
      >
        <DocumentPreviewPanel />
      </div>
    </>
  )
}
