/** Whether a link leads to a document of the library, and so to no memory. */
export function isLibraryLink(link: string) {
  return /^\s*library:[a-z\d][\w-]{0,199}\s*(?:\||$)/i.test(link)
}
