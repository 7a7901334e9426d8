import type { DesktopConnection } from './connectToDesktop.ts'

/** Tells the main process what the browser's pipe does not: focus and visibility. */
export function watchWindow({ notify }: DesktopConnection) {
  let last = ''
  const report = () => {
    const state = { visible: document.visibilityState === 'visible', focused: document.hasFocus() }
    const text = JSON.stringify(state)
    if (text === last) return
    last = text
    notify('state', state)
  }
  for (const event of ['focus', 'blur']) window.addEventListener(event, report, true)
  document.addEventListener('visibilitychange', report)
  report()
}
