/*
 * Draws the card in one of two modes, chosen by whether customizing is null. Normally the header
 * has the icon, the panel's own controls and the footer link; while customizing it has the move
 * handle, size control and remove button instead, and the body is inert. The content stays mounted
 * in both modes and reaches the frame through a context, which carries the header element for its
 * controls and a function to report that it is empty.
 */
import { ArrowRight, GripVertical, X } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useMemo, useState } from 'react'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { PanelFrameContext } from '../panel/PanelFrameContext.ts'
import styles from './DashboardPanelFrame.module.css'

interface Props {
  instanceId: string
  panelType: string
  definition: PanelDefinition
  /**
   * Read out after the name but not visible, to tell apart panels that share a name.
   */
  distinction: string | undefined
  /** Present while the user arranges the dashboard. */
  customizing: {
    isMoving: boolean
    /**
     * Spread after the button's own attributes, so anything given here wins over them.
     */
    moveHandle: ComponentProps<'button'>
    resizeHandles: ReactNode
    sizeControl: ReactNode
    onRemove: () => void
  } | null
  onAction: (path: string) => void
  onCompact: (instanceId: string, isEmpty: boolean) => void
  children: ReactNode
}

/** The card around a panel: its name, its controls, and the way on. */
export function DashboardPanelFrame({
  instanceId,
  panelType,
  definition: { name, icon: Icon, footerLink },
  distinction,
  customizing,
  onAction,
  onCompact,
  children,
}: Props) {
  const titleId = useId()
  // State instead of a ref, because the element is null in the first render: setting it renders
  // again, and the content then gets the real element.
  const [headerSlot, setHeaderSlot] = useState<HTMLElement | null>(null)
  // Without the memo each render would make a new context value and render all its readers again.
  // The instance id is bound here, so the content can report without knowing which panel it is.
  const frame = useMemo(
    () => ({ headerSlot, reportPanelEmpty: (isEmpty: boolean) => onCompact(instanceId, isEmpty) }),
    [headerSlot, instanceId, onCompact],
  )
  // The data attributes turn false into undefined, which makes React leave them out; a plain false
  // would be written as the text "false" and still match a selector for the attribute. The
  // controls' element is only hidden while customizing, so what the content put there isn't lost.
  return (
    <section
      className={styles.frame}
      aria-labelledby={titleId}
      data-instance={instanceId}
      data-panel={panelType}
      data-customizing={customizing !== null || undefined}
      data-moving={customizing?.isMoving || undefined}
    >
      <header className={styles.head}>
        {customizing ? (
          <button
            type="button"
            className={styles.handle}
            aria-label={`Move ${name}`}
            aria-pressed={customizing.isMoving}
            {...customizing.moveHandle}
          >
            <GripVertical size={16} aria-hidden />
          </button>
        ) : (
          <Icon className={styles.icon} size={16} strokeWidth={1.75} aria-hidden />
        )}
        <h2 id={titleId}>
          {name}
          {distinction && <span className="visuallyHidden">, {distinction}</span>}
        </h2>
        <div ref={setHeaderSlot} className={styles.controls} hidden={customizing !== null} />
        {footerLink && !customizing && (
          <Button
            kind="quiet"
            small
            onClick={() => onAction(footerLink.path)}
            onPointerEnter={footerLink.prepare}
            onFocus={footerLink.prepare}
          >
            {footerLink.label}
            <ArrowRight size={14} aria-hidden />
          </Button>
        )}
        {customizing && (
          <>
            {customizing.sizeControl}
            <IconButton
              label={`Remove ${name}`}
              icon={<X size={16} />}
              small
              onClick={customizing.onRemove}
            />
          </>
        )}
      </header>
      {/* What was typed in it stays, and can't be pressed by accident meanwhile. */}
      <div className={styles.body} inert={customizing !== null}>
        <PanelFrameContext value={frame}>{children}</PanelFrameContext>
      </div>
      {customizing?.resizeHandles}
    </section>
  )
}
