/** Whether a link may be handed to the system's browser. */
export function isOpenableExternalUrl(text: string) {
  if (!URL.canParse(text)) return false
  const { protocol, hostname, username, password } = new URL(text)
  return /^https?:$/.test(protocol) && hostname !== '' && username === '' && password === ''
}

/**
 * Answers whether a page may open a new window for a link: never, but a web link opens in the
 * system's browser instead.
 */
export function externalLinkHandler(
  openInBrowser: (url: string) => Promise<unknown>,
  noticeFailure: () => void,
) {
  return (url: string) => {
    if (isOpenableExternalUrl(url)) openInBrowser(url).catch(noticeFailure)
    return false
  }
}
