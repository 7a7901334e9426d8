import { X } from 'lucide-react'
import {
  createContext,
  type ReactNode,
  type Ref,
  type RefObject,
  type SyntheticEvent,
  useLayoutEffect,
  useRef,
} from 'react'
import { createPortal } from 'react-dom'
import styles from './AppDialog.module.css'
import { IconButton } from './IconButton.tsx'
import { joinClasses } from './joinClasses.ts'

interface Props {
  ariaLabel?: string
  ariaLabelledBy?: string
  className?: string
  size?: 'small' | 'medium' | 'large'
  /** While its work runs, neither Escape nor a press outside asks to close. */
  closeDisabled?: boolean
  closeOnBackdrop?: boolean
  initialFocusRef?: RefObject<HTMLElement | null>
  returnFocusRef?: RefObject<HTMLElement | null>
  onRequestClose: () => void
  children: ReactNode
}

/** The dialog around an element: what floats over its content must lie within it. */
export const DialogElement = createContext<RefObject<HTMLElement | null> | null>(null)

/** The one modal frame of the window: open for as long as its owner shows it. */
export function AppDialog({
  ariaLabel,
  ariaLabelledBy,
  className,
  size = 'medium',
  closeDisabled = false,
  closeOnBackdrop = true,
  initialFocusRef,
  returnFocusRef,
  onRequestClose,
  children,
}: Props) {
  const dialog = useRef<HTMLDialogElement>(null)
  useDialogFocus(dialog, initialFocusRef, returnFocusRef)

  const askToClose = (event: SyntheticEvent) => {
    // The platform would close the dialog by itself, and the page would also take Escape as its own.
    event.preventDefault()
    event.stopPropagation()
    if (!closeDisabled) onRequestClose()
  }

  return createPortal(
    <dialog
      ref={dialog}
      tabIndex={-1}
      aria-label={ariaLabel}
      aria-labelledby={ariaLabelledBy}
      className={joinClasses(styles.dialog, styles[size], className)}
      onCancel={(event) => {
        if (event.target === dialog.current) askToClose(event)
      }}
      onKeyDown={(event) => {
        if (event.key === 'Escape' && !event.defaultPrevented) askToClose(event)
      }}
      onMouseDown={(event) => {
        if (event.target === dialog.current && closeOnBackdrop && !closeDisabled) onRequestClose()
      }}
    >
      <DialogElement value={dialog}>
        <div className={styles.content}>{children}</div>
      </DialogElement>
    </dialog>,
    document.body,
  )
}

function useDialogFocus(
  dialog: RefObject<HTMLDialogElement | null>,
  initialFocusRef: RefObject<HTMLElement | null> | undefined,
  returnFocusRef: RefObject<HTMLElement | null> | undefined,
) {
  useLayoutEffect(() => {
    const element = dialog.current!
    const before = document.activeElement
    element.showModal()
    const frame = requestAnimationFrame(() => initialFocusRef?.current?.focus())
    // What had the focus may go away, as the button that removes something with its row.
    const removals = new MutationObserver(() => {
      if (document.activeElement === document.body) element.focus()
    })
    removals.observe(element, { childList: true, subtree: true })
    return () => {
      cancelAnimationFrame(frame)
      removals.disconnect()
      element.close()
      const next = returnFocusRef?.current ?? before
      if (next instanceof HTMLElement && next.isConnected) next.focus()
    }
  }, [dialog, initialFocusRef, returnFocusRef])
}

interface HeaderProps {
  eyebrow?: string
  title: string
  /** Names the heading for `ariaLabelledBy`. */
  titleId?: string
  onClose?: () => void
  closeLabel?: string
  closeRef?: Ref<HTMLButtonElement>
  closeDisabled?: boolean
  /** A line below the title. */
  children?: ReactNode
}

export function DialogHeader({
  eyebrow,
  title,
  titleId,
  onClose,
  closeLabel = 'Close',
  closeRef,
  closeDisabled,
  children,
}: HeaderProps) {
  return (
    <header className={styles.header}>
      <div>
        {eyebrow && <p className="eyebrow">{eyebrow}</p>}
        <h2 id={titleId}>{title}</h2>
        {children && <p className={styles.line}>{children}</p>}
      </div>
      {onClose && (
        <IconButton
          ref={closeRef}
          label={closeLabel}
          icon={<X size={18} />}
          disabled={closeDisabled}
          onClick={onClose}
        />
      )}
    </header>
  )
}

/** The part of a dialog that scrolls. */
export function DialogBody({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={joinClasses(styles.body, className)}>{children}</div>
}

export function DialogFooter({ children }: { children: ReactNode }) {
  return <footer className={styles.footer}>{children}</footer>
}
