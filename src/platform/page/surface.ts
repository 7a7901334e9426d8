import { element } from './element.ts'
import { surfaceStyles } from './surfaceStyles.ts'

/** An event of the user on the surface, kept from the page. */
class SurfaceEvent<E extends UIEvent = UIEvent> extends Event {
  readonly original: E

  constructor(type: string, original: E) {
    super(type, { bubbles: true })
    this.original = original
  }
}

const shielded = [
  'click',
  'dblclick',
  'auxclick',
  'contextmenu',
  'mousedown',
  'mouseup',
  'pointerdown',
  'pointerup',
  'keydown',
  'keyup',
  'keypress',
  'focusin',
  'focusout',
  'focus',
  'blur',
]

let root: ShadowRoot | undefined

/**
 * A place above the page for what the layer draws. The page's code sees neither into it nor what
 * the user does there: a press in a dialog must not close a menu of the page, say. So the user's
 * events end at the window and go on inside under names of their own, as `surface:click`.
 */
export function surface() {
  if (root) return root
  const host = element('div')
  const opened = host.attachShadow({ mode: 'closed' })
  root = opened
  const styles = new CSSStyleSheet()
  styles.replaceSync(surfaceStyles)
  opened.adoptedStyleSheets = [styles]
  for (const type of shielded) {
    const shield = (event: Event) => {
      // The page could otherwise press the buttons of a dialog, and choose a file for the user.
      if (event.target !== host || !event.isTrusted) return
      event.stopImmediatePropagation()
      if (event instanceof UIEvent) {
        targetOf(event, opened)?.dispatchEvent(new SurfaceEvent(`surface:${type}`, event))
      }
    }
    window.addEventListener(type, shield, true)
  }
  withRoot((root) => root.append(host))
  return opened
}

// A press by keyboard has no place on the screen, but the focus.
function targetOf(event: UIEvent, opened: ShadowRoot) {
  const isPress = event instanceof MouseEvent && (event.type !== 'click' || event.detail > 0)
  return isPress ? opened.elementFromPoint(event.clientX, event.clientY) : opened.activeElement
}

/** Listens to the user's events inside the surface. */
export function onSurface<E extends UIEvent>(
  target: Node,
  type: 'click' | 'dblclick' | 'mousedown' | 'keydown',
  listener: (event: E, on: Element) => void,
) {
  target.addEventListener(`surface:${type}`, (event) =>
    listener((event as SurfaceEvent<E>).original, event.target as Element),
  )
}

/** The script runs, and may be asked for something, before the document has its first element. */
export function withRoot(use: (root: HTMLElement) => void) {
  if (document.documentElement) return use(document.documentElement)
  const observer = new MutationObserver(() => {
    if (!document.documentElement) return
    observer.disconnect()
    use(document.documentElement)
  })
  observer.observe(document, { childList: true })
}
