import type { DesktopConnection } from './connectToDesktop.ts'

/** Tells the main process what the browser's pipe does not: focus, visibility and size. */
export function watchWindow({ notify }: DesktopConnection) {
  let last = ''
  let timer = 0
  const report = () => {
    const state = { visible: document.visibilityState === 'visible', focused: document.hasFocus() }
    const text = JSON.stringify(state)
    if (text !== last) notify('state', state)
    last = text
  }
  // A reload and the browser's question about leaving take the focus for a moment only.
  const reportSoon = () => {
    clearTimeout(timer)
    timer = window.setTimeout(report, 50)
  }
  for (const event of ['focus', 'blur']) window.addEventListener(event, reportSoon, true)
  document.addEventListener('visibilitychange', () => {
    // Shown and put away at once, the page is as it was, but the main process counts it as shown.
    last = ''
    reportSoon()
  })
  reportSoon()

  let resizing = 0
  window.addEventListener('resize', () => {
    clearTimeout(resizing)
    resizing = window.setTimeout(() => notify('resized', null), 300)
  })
}
