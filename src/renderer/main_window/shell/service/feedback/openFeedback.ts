const openEvent = 'tav:feedback-open'

/** Shows the feedback form over whatever is on the screen. */
export function openFeedback() {
  window.dispatchEvent(new CustomEvent(openEvent))
}

export function onFeedbackRequest(show: () => void) {
  window.addEventListener(openEvent, show)
  return () => window.removeEventListener(openEvent, show)
}
