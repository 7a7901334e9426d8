import { readFileSync } from 'node:fs'

/** A process's own memory and its share of what it has in common with others. Only on Linux. */
export function megabytes(id: number) {
  return kilobytesOf('Pss', readFileSync(`/proc/${id}/smaps_rollup`, 'latin1')) / 1000
}

/**
 * What processes take together, as if no others ran: another browser on this computer would share the
 * files of theirs, and make them seem smaller. Only on Linux.
 */
export function megabytesTogether(ids: number[]) {
  let own = 0
  /** Of each part of a file, by its place and the file's number. */
  const files = new Map<string, number>()
  for (const id of ids) {
    own += kilobytesOf('Pss_Anon', readFileSync(`/proc/${id}/smaps_rollup`, 'latin1'))
    for (const [figures, part] of readFileSync(`/proc/${id}/smaps`, 'latin1').matchAll(
      partOfFile,
    )) {
      const size = kilobytesOf('Rss', figures) - kilobytesOf('Anonymous', figures)
      files.set(part!, Math.max(files.get(part!) ?? 0, size))
    }
  }
  return (own + [...files.values()].reduce((sum, size) => sum + size, 0)) / 1000
}

/** The line with addresses, rights, place, device and number of the file, and the figures below it. */
const partOfFile = /^[0-9a-f]+-[0-9a-f]+ \S+ (\S+ \S+ [1-9]\d*) .*\n(?:[A-Z].*\n)+/gm

function kilobytesOf(name: string, figures: string) {
  return Number(new RegExp(`^${name}: +(\\d+)`, 'm').exec(figures)![1])
}
