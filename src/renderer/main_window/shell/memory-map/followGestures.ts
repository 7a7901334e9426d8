import type { Pixel } from './cameraStates.ts'

export interface Gestures {
  onPan: (by: Pixel) => void
  /** Let go in full movement; the speed is in pixels per millisecond. */
  onThrow: (speed: Pixel) => void
  /** Factors below 1 go closer. Coarse steps want a movement, fine ones are one already. */
  onZoom: (factor: number, at: Pixel, isCoarse: boolean) => void
  /** Where the pointer rests, if it is over the map. */
  onPoint: (at: Pixel | null) => void
  onPress: (at: Pixel) => void
}

/** Pointers move less than this when they mean one place. */
const pressTolerance = 4

/** Tells apart what the user does with mouse, fingers or pen. Returns how to stop listening. */
export function followGestures(stage: HTMLElement, gestures: Gestures) {
  const pointers = new Map<number, Pixel>()
  let travelled = 0
  let last = { time: 0, speed: { x: 0, y: 0 } }
  const place = ({ clientX, clientY }: MouseEvent): Pixel => {
    const { left, top } = stage.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }
  const end = (event: PointerEvent) => {
    if (!pointers.delete(event.pointerId) || pointers.size > 0) return false
    stage.removeAttribute('data-dragged')
    return true
  }

  const listeners = {
    pointerdown(event: PointerEvent) {
      if (event.button !== 0) return
      stage.setPointerCapture(event.pointerId)
      pointers.set(event.pointerId, place(event))
      if (pointers.size === 1) travelled = 0
      last = { time: event.timeStamp, speed: { x: 0, y: 0 } }
    },
    pointermove(event: PointerEvent) {
      const to = place(event)
      const from = pointers.get(event.pointerId)
      if (!from) return gestures.onPoint(to)
      const by = { x: to.x - from.x, y: to.y - from.y }
      travelled = Math.max(travelled, Math.hypot(by.x, by.y))
      if (travelled < pressTolerance) return
      pointers.set(event.pointerId, to)
      stage.setAttribute('data-dragged', '')
      const other = [...pointers].find(([id]) => id !== event.pointerId)?.[1]
      if (other) {
        const middle = { x: (to.x + other.x) / 2, y: (to.y + other.y) / 2 }
        const spread = (a: Pixel) => Math.max(1, Math.hypot(a.x - other.x, a.y - other.y))
        gestures.onZoom(spread(from) / spread(to), middle, false)
        gestures.onPan({ x: by.x / 2, y: by.y / 2 })
        return
      }
      const time = Math.max(1, event.timeStamp - last.time)
      last = { time: event.timeStamp, speed: { x: by.x / time, y: by.y / time } }
      gestures.onPan(by)
    },
    pointerup(event: PointerEvent) {
      if (!end(event)) return
      if (travelled < pressTolerance) gestures.onPress(place(event))
      else if (event.timeStamp - last.time < 50) gestures.onThrow(last.speed)
    },
    pointercancel: end,
    pointerleave: () => gestures.onPoint(null),
    wheel(event: WheelEvent) {
      event.preventDefault()
      const lineHeight = 32
      const distance =
        event.deltaY * (event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 1 : lineHeight)
      // Two fingers on a touchpad that spread arrive as a wheel with Ctrl, in very small steps.
      const strength = event.ctrlKey ? 0.01 : 0.0022
      const factor = Math.exp(Math.max(-0.6, Math.min(0.6, distance * strength)))
      gestures.onZoom(factor, place(event), Math.abs(distance) >= 40)
    },
    dblclick: (event: MouseEvent) => gestures.onZoom(0.5, place(event), true),
  }
  const stop = new AbortController()
  for (const [type, listener] of Object.entries(listeners))
    stage.addEventListener(type, listener as EventListener, { signal: stop.signal, passive: false })
  return () => stop.abort()
}
