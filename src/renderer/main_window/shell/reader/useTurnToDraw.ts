import { useEffect, useRef, useState } from 'react'

/** Whether something late may be drawn by now; until then, its place stands for it. */
export function useTurnToDraw(isLate: boolean) {
  const [isDrawn, setDrawn] = useState(!isLate)
  const place = useRef<HTMLDivElement>(null)
  useEffect(
    () => (isDrawn ? undefined : waitForTurn(place.current!, () => setDrawn(true))),
    [isDrawn],
  )
  return [place, isDrawn] as const
}

const waiting = new Map<Element, () => void>()
let sight: IntersectionObserver | undefined
let isTurnAsked = false

function waitForTurn(place: Element, draw: () => void) {
  sight ??= new IntersectionObserver(drawReached, { scrollMargin: '100%' })
  sight.observe(place)
  waiting.set(place, draw)
  askForTurn()
  return () => {
    sight?.unobserve(place)
    waiting.delete(place)
  }
}

const reached: Element[] = []
let isDrawing = false

function drawReached(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting } of entries) if (isIntersecting) reached.push(target)
  if (!isDrawing) drawNext()
}

/** One in each frame: together they could hold the window. */
function drawNext() {
  const place = reached.shift()
  isDrawing = place !== undefined
  if (!place) return
  waiting.get(place)?.()
  requestAnimationFrame(drawNext)
}

/** The rest follows while the window has nothing else to do, so that all can be searched and copied. */
function askForTurn() {
  if (isTurnAsked || waiting.size === 0) return
  isTurnAsked = true
  requestIdleCallback(() => {
    isTurnAsked = false
    const [draw] = waiting.values()
    draw?.()
    askForTurn()
  })
}
