/** The one form in which an address is kept and compared. */
export function normalizeLinkedInUrl(url: string) {
  const { origin, pathname } = new URL(url)
  return `${origin}${pathname.replace(/\/$/, '')}/`
}
