const openEvent = 'tav:conversation-export-open'

/** Shows the export of conversations over whatever is on the screen. */
export function openConversationExport() {
  window.dispatchEvent(new CustomEvent(openEvent))
}

export function onConversationExportRequest(show: () => void) {
  window.addEventListener(openEvent, show)
  return () => window.removeEventListener(openEvent, show)
}
