import type { Transcript } from './Transcript.ts'

/** From this close to its edge on, more of the conversation is read. */
const pagingDistance = 320
/** Whoever is this close to the end means the end. */
const endDistance = 120
const matchMargin = 24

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
  /** The last answer that was there when the conversation was opened. */
  let openedAnswer: Element | undefined
  let lastTop = 0
  let isPlacingMatch = false

  const place = () => {
    // Behind another page it has no size, and must not forget where it was.
    if (scroller.clientHeight === 0) return
    const answer = [...content.querySelectorAll('[data-response]')].at(-1)
    if (visit !== transcript.visit && content.childElementCount > 0) {
      visit = transcript.visit
      openedAnswer = answer
      isPlacingMatch = transcript.use.getState().target !== null
    }
    const match = isPlacingMatch && content.querySelector('[data-conversation-search-match]')
    if (match) scroller.scrollTop += distanceFromTop(match) - matchMargin
    else if (transcript.isAtEnd) showEnd(answer === openedAnswer ? undefined : answer)
    lastTop = scroller.scrollTop
    loadMore()
  }

  /** A new answer that is longer than the window is read from its beginning. */
  const showEnd = (newAnswer: Element | undefined) => {
    const down = scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop
    const toAnswer = newAnswer ? distanceFromTop(newAnswer) - matchMargin : down
    transcript.isAtEnd = down <= toAnswer
    scroller.scrollTop += Math.min(down, toAnswer)
  }

  const distanceFromTop = (element: Element) =>
    element.getBoundingClientRect().top - scroller.getBoundingClientRect().top

  const distanceToEnd = () => scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop

  const loadMore = () => {
    if (scroller.scrollTop < pagingDistance) void transcript.loadAdjacent('older')
    if (distanceToEnd() < pagingDistance) void transcript.loadAdjacent('newer')
  }

  const scroll = () => {
    if (scroller.clientHeight === 0) return
    if (scroller.scrollTop > lastTop && distanceToEnd() <= endDistance) transcript.isAtEnd = true
    lastTop = scroller.scrollTop
    loadMore()
  }

  const stay = () => {
    transcript.isAtEnd = false
    isPlacingMatch = false
  }
  const turnWheel = ({ deltaY }: WheelEvent) => {
    if (deltaY < 0) stay()
    isPlacingMatch = false
  }
  const press = ({ key }: KeyboardEvent) => {
    if (keysAwayFromEnd.includes(key)) stay()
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
  const passive = { passive: true }
  scroller.addEventListener('scroll', scroll, passive)
  scroller.addEventListener('wheel', turnWheel, passive)
  scroller.addEventListener('touchstart', stay, passive)
  scroller.addEventListener('pointerdown', stay, passive)
  scroller.addEventListener('keydown', press)
  return () => {
    unsubscribe()
    resized.disconnect()
    scroller.removeEventListener('scroll', scroll)
    scroller.removeEventListener('wheel', turnWheel)
    scroller.removeEventListener('touchstart', stay)
    scroller.removeEventListener('pointerdown', stay)
    scroller.removeEventListener('keydown', press)
  }
}
