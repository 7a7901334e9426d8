/**
 * When the first press of a double click puts something else under the pointer, the second one means
 * none of it: it would open a wrong document, or close the dialog that has just opened.
 */
export function ignoreStrayPresses() {
  let pressed: Element | undefined
  let isStray = false
  const press = (event: MouseEvent) => {
    const target = event.target as Element
    const element = target.closest('button, a, input, [role], summary') ?? target
    isStray = event.detail > 1 && element !== pressed
    if (!isStray) pressed = element
    stopStray(event)
  }
  const stopStray = (event: Event) => {
    if (!isStray) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  window.addEventListener('mousedown', press, options)
  for (const type of ['mouseup', 'click', 'dblclick'])
    window.addEventListener(type, stopStray, options)
  // The keys mean what has the focus.
  window.addEventListener('keydown', () => (isStray = false), options)
  return () => end.abort()
}
