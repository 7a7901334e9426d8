/** The meetings whose lines stand in a journal. */
export function meetingIds(markdown: string) {
  return Array.from(markdown.matchAll(/<!--\s*meeting:([^\s>]+)\s*-->/g), ([, id]) => id!)
}
