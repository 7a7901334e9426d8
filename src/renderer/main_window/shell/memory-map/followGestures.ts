import type { Pixel } from './cameraStates.ts'

interface Gestures {
  /** Coarse steps want a movement, fine ones are one already. */
  onPan: (by: Pixel, isCoarse: boolean) => void
  /** Factors below 1 go closer. Without a place it is the middle that stays. */
  onZoom: (factor: number, isCoarse: boolean, at?: Pixel) => void
  /** Where the pointer rests, if it is over the map. */
  onPoint: (at: Pixel | null) => void
  /** Says whether something was hit. */
  onPress: (at: Pixel) => boolean
}

/** Pointers move less than this when they mean one place. */
const pressTolerance = 4

/** What the map moves by, in pixels, to let the user look to this side. */
const panKeys: Partial<Record<string, Pixel>> = {
  ArrowLeft: { x: 120, y: 0 },
  ArrowRight: { x: -120, y: 0 },
  ArrowUp: { x: 0, y: 120 },
  ArrowDown: { x: 0, y: -120 },
}
const zoomKeys: Partial<Record<string, number>> = { '+': 1 / 1.55, '=': 1 / 1.55, '-': 1.55 }

/** Tells apart what the user does with mouse, fingers, pen or keyboard. Returns how to stop listening. */
export function followGestures(stage: HTMLElement, gestures: Gestures) {
  const pointers = new Map<number, Pixel>()
  let travelled = 0
  let hitAt = Number.NEGATIVE_INFINITY
  /** What opens at the first press of a double click moves the map under the second one. */
  const isSecondPress = ({ timeStamp }: Event) => timeStamp - hitAt < 500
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
        gestures.onZoom(spread(from) / spread(to), false, middle)
        gestures.onPan({ x: by.x / 2, y: by.y / 2 }, false)
        return
      }
      const time = Math.max(1, event.timeStamp - last.time)
      last = { time: event.timeStamp, speed: { x: by.x / time, y: by.y / time } }
      gestures.onPan(by, false)
    },
    pointerup(event: PointerEvent) {
      if (!end(event)) return
      if (travelled < pressTolerance) {
        if (!isSecondPress(event) && gestures.onPress(place(event))) hitAt = event.timeStamp
      }
      // Let go in full movement, it glides on.
      else if (event.timeStamp - last.time < 50)
        gestures.onPan({ x: last.speed.x * 90, y: last.speed.y * 90 }, true)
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
      gestures.onZoom(factor, Math.abs(distance) >= 40, place(event))
    },
    dblclick(event: MouseEvent) {
      if (!isSecondPress(event)) gestures.onZoom(0.5, true, place(event))
    },
    keydown(event: KeyboardEvent) {
      if (event.ctrlKey || event.metaKey || event.altKey) return
      const by = panKeys[event.key]
      const factor = zoomKeys[event.key]
      if (by) gestures.onPan(by, true)
      else if (factor) gestures.onZoom(factor, true)
      else return
      event.preventDefault()
    },
  }
  const stop = new AbortController()
  for (const [type, listener] of Object.entries(listeners))
    stage.addEventListener(type, listener as EventListener, { signal: stop.signal, passive: false })
  return () => stop.abort()
}
