import type { Transcript } from './Transcript.ts'

/** From this close to its edge on, more of the conversation is read. */
const pagingDistance = 320
/** Whoever is this close to the end means the end. */
const endDistance = 120
const matchMargin = 24
/** By then, what a press opens is open. */
const pressDuration = 400

const keysAwayFromEnd = ['ArrowUp', 'PageUp', 'Home']

/**
 * Keeps the end of the conversation in sight of whoever reads there, and everybody else at their
 * place: the browser does that by itself when something above grows.
 */
export function keepReadingPlace(
  scroller: HTMLElement,
  content: HTMLElement,
  transcript: Transcript,
) {
  let visit: object | null = null
  /** An answer is only led to once. */
  let seenAnswer: Element | null | undefined
  let lastTop = 0
  let isPlacingMatch = false
  let nextLook: ReturnType<typeof setTimeout> | undefined

  const place = () => {
    // Behind another page it has no size, and must not forget where it was.
    if (scroller.clientHeight === 0) return
    if (visit !== transcript.visit && content.childElementCount > 0) {
      visit = transcript.visit
      seenAnswer = lastAnswer()
      isPlacingMatch = transcript.use.getState().target !== null
    }
    const match = isPlacingMatch && content.querySelector('[data-conversation-search-match]')
    if (match) scroller.scrollTop += distanceFromTop(match) - matchMargin
    else if (transcript.isAtEnd) showEnd()
    lastTop = scroller.scrollTop
    loadMore()
  }

  /** A new answer that is longer than the window is read from its beginning. */
  const showEnd = () => {
    const answer = lastAnswer()
    const toAnswer = answer && answer !== seenAnswer && distanceFromTop(answer) - matchMargin
    if (typeof toAnswer === 'number' && toAnswer < distanceToEnd()) {
      seenAnswer = answer
      transcript.isAtEnd = false
      scroller.scrollTop += Math.max(0, toAnswer)
    } else scroller.scrollTop = scroller.scrollHeight
  }

  const lastAnswer = () => content.lastElementChild?.querySelector('[data-response]')

  const distanceFromTop = (element: Element) =>
    element.getBoundingClientRect().top - scroller.getBoundingClientRect().top

  const distanceToEnd = () => scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop

  const loadMore = () => {
    if (scroller.scrollTop < pagingDistance) void transcript.loadAdjacent('older')
    if (distanceToEnd() < pagingDistance) void transcript.loadAdjacent('newer')
  }

  const scroll = () => {
    if (scroller.clientHeight === 0) return
    if (scroller.scrollTop > lastTop) lookForEnd(endDistance)
    lastTop = scroller.scrollTop
    loadMore()
  }

  const lookForEnd = (distance: number) => {
    if (transcript.isAtEnd || scroller.clientHeight === 0 || distanceToEnd() > distance) return
    transcript.isAtEnd = true
    seenAnswer = lastAnswer()
  }

  const stay = () => {
    transcript.isAtEnd = false
    isPlacingMatch = false
  }
  /** What a press opens must not push it away; whoever then still sees the end stays there. */
  const press = () => {
    stay()
    clearTimeout(nextLook)
    nextLook = setTimeout(() => lookForEnd(1), pressDuration)
  }
  const turnWheel = ({ deltaY }: WheelEvent) => {
    isPlacingMatch = false
    if (deltaY < 0) stay()
    else lookForEnd(1)
  }
  const pressKey = ({ key }: KeyboardEvent) => {
    if (keysAwayFromEnd.includes(key)) stay()
    if (key === 'Enter' || key === ' ') press()
  }

  const unsubscribe = transcript.use.subscribe((now, before) => {
    // At its very top, a scroller doesn't keep its place when something comes above.
    if (now.turns !== before.turns && !transcript.isAtEnd && scroller.scrollTop === 0)
      scroller.scrollTop = 1
    if (!now.paging && before.paging && !now.failure) requestAnimationFrame(loadMore)
  })
  const resized = new ResizeObserver(place)
  resized.observe(scroller)
  resized.observe(content)
  const end = new AbortController()
  const passive = { passive: true, signal: end.signal }
  scroller.addEventListener('scroll', scroll, passive)
  scroller.addEventListener('wheel', turnWheel, passive)
  scroller.addEventListener('pointerdown', press, passive)
  scroller.addEventListener('keydown', pressKey, passive)
  return () => {
    unsubscribe()
    clearTimeout(nextLook)
    resized.disconnect()
    end.abort()
  }
}
