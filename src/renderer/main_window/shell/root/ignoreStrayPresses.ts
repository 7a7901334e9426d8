const doublePressTime = 500
const doublePressDistance = 5

/**
 * When the first press of a double click puts something else under the pointer, the second one means
 * none of it: it would open a wrong document, or close the dialog that has just opened.
 */
export function ignoreStrayPresses() {
  let last: { time: number; x: number; y: number; element: Element } | undefined
  let isStray = false
  const press = (event: PointerEvent) => {
    const { timeStamp: time, clientX: x, clientY: y } = event
    const target = event.target as Element
    const element = target.closest('button, a, input, [role], summary') ?? target
    isStray =
      last !== undefined &&
      last.element !== element &&
      time - last.time < doublePressTime &&
      Math.hypot(x - last.x, y - last.y) < doublePressDistance
    if (!isStray) last = { time, x, y, element }
    stopStray(event)
  }
  const stopStray = (event: Event) => {
    if (!isStray) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.type === 'click') isStray = false
  }
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  window.addEventListener('pointerdown', press, options)
  for (const type of ['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'])
    window.addEventListener(type, stopStray, options)
  return () => end.abort()
}
