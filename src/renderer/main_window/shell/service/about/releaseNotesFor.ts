import { type ReleaseNote, ReleaseNotes } from './ReleaseNotes.ts'

/** The notes of the running version, and those of the releases before it, the newest first. */
export function releaseNotesFor(version: string, notes: readonly ReleaseNote[] = ReleaseNotes) {
  // A version of another form has no place in the order, so every release is shown with it.
  const isOrdered = /^\d+\.\d+\.\d+$/.test(version)
  return {
    current: notes.find((note) => note.version === version),
    previous: notes
      .filter(({ version: other, date }) => other !== version && date !== null)
      .filter(({ version: other }) => !isOrdered || compareReleaseVersions(other, version) < 0)
      .sort((a, b) => compareReleaseVersions(b.version, a.version)),
  }
}

/** Positive when the first version is the higher one. */
function compareReleaseVersions(first: string, second: string) {
  const [a, b] = [first, second].map((version) => version.split('.').map(Number))
  for (const place of [0, 1, 2]) {
    const difference = (a![place] ?? 0) - (b![place] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}
