import type { StandardMenuAction } from '../Desktop.ts'
import type { DesktopConnection } from './connectToDesktop.ts'

/**
 * Keeps the browser's own ways from the application's window: leaving the page unasked, opening
 * further windows, and the keys and menu of a web browser.
 */
export function guardPage({ ask, notify }: DesktopConnection) {
  askBeforeClosing()

  window.addEventListener('desktop-media', async (event) => {
    // After a failure the browser's own refusal answers the page.
    await ask.allowMedia(JSON.parse((event as CustomEvent<string>).detail)).catch(() => {})
    window.dispatchEvent(new CustomEvent('desktop-media-answer'))
  })
  window.addEventListener('desktop-media-end', () => ask.allowMedia([]))

  const openElsewhere = (event: MouseEvent) => {
    const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement)
    if (!link?.href || event.defaultPrevented) return
    const wantsWindow =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link.target !== ''
    const isWeb = /^https?:$/.test(link.protocol)
    if (!wantsWindow && isWeb) return
    event.preventDefault()
    notify('newWindow', link.href)
  }
  window.addEventListener('desktop-open', (event) => {
    notify('newWindow', (event as CustomEvent<string>).detail)
  })
  listenLast('click', openElsewhere)
  listenLast('auxclick', openElsewhere)

  listenLast('keydown', (event) => {
    // Keys that the page makes up are not the user's.
    if (event.defaultPrevented || !event.isTrusted) return
    const keys = keysOf(event)
    const action = menuKeys[keys]
    if (action || browserKeys.has(keys)) event.preventDefault()
    if (action) notify('menuKey', action)
  })

  followZoomWheel(notify)

  // In text the browser's menu offers spelling and the clipboard; elsewhere it is a web page's.
  listenLast('contextmenu', (event) => {
    const target = event.composedPath()[0]
    const isText =
      target instanceof HTMLInputElement ||
      target instanceof HTMLTextAreaElement ||
      (target instanceof HTMLElement && target.isContentEditable)
    if (!isText) event.preventDefault()
  })
}

/**
 * The browser asks before it closes a window only if the page wants that. The main process gets
 * the question and answers it.
 */
function askBeforeClosing() {
  let leaving = false
  // A navigation by the page itself is refused elsewhere, and isn't the window's closing.
  globalThis.navigation?.addEventListener('navigate', (event) => {
    // These addresses ask nobody, and would leave the window empty.
    if (/^(?:about|blob|data):/.test(event.destination.url)) return event.preventDefault()
    leaving = true
    setTimeout(() => {
      leaving = false
    })
  })
  window.addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault()
  })
}

/** Runs after all listeners of the page, which may have taken the event for themselves. */
function listenLast<K extends keyof WindowEventMap>(
  type: K,
  listener: (event: WindowEventMap[K]) => void,
) {
  const addAtEnd = () => {
    // It may still stand further ahead, from an event that never got this far.
    window.removeEventListener(type, listener)
    window.addEventListener(type, listener, { once: true })
  }
  window.addEventListener(type, addAtEnd, true)
}

function followZoomWheel(notify: DesktopConnection['notify']) {
  const zoom = (event: WheelEvent) => {
    if (!event.ctrlKey || event.defaultPrevented) return
    event.preventDefault()
    if (event.deltaY !== 0) notify('menuKey', event.deltaY < 0 ? 'zoomIn' : 'zoomOut')
  }
  // Only while the key is down: a listener that may refuse slows down all scrolling.
  window.addEventListener('keydown', ({ key }) => {
    if (key === 'Control') window.addEventListener('wheel', zoom, { passive: false })
  })
  const end = () => window.removeEventListener('wheel', zoom)
  window.addEventListener('keyup', end)
  window.addEventListener('blur', end)
}

function keysOf(event: KeyboardEvent) {
  const control = event.ctrlKey || event.metaKey ? 'Ctrl+' : ''
  return `${control}${event.shiftKey ? 'Shift+' : ''}${event.key.toLowerCase()}`
}

/** What the browser itself would not do, or do in another way. */
const menuKeys: Record<string, StandardMenuAction> = {
  'Ctrl+0': 'actualSize',
  'Ctrl++': 'zoomIn',
  'Ctrl+=': 'zoomIn',
  'Ctrl+Shift++': 'zoomIn',
  'Ctrl+-': 'zoomOut',
  'Ctrl+m': 'minimize',
  'Ctrl+q': 'quit',
  'Ctrl+r': 'reload',
  'Ctrl+Shift+r': 'reload',
  f5: 'reload',
  'Ctrl+f5': 'reload',
  'Shift+f5': 'reload',
}
const browserKeys = new Set([
  ...['d', 'e', 'h', 'j', 'k', 'l', 'n', 'o', 'p', 's', 't', 'u'].map((key) => `Ctrl+${key}`),
  ...['a', 'b', 'd', 'm', 'n', 'o', 't', 'delete'].map((key) => `Ctrl+Shift+${key}`),
  'f1',
])
