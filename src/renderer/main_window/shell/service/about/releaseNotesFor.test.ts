/*
 * Checks the choice and order of notes on a small made-up list, then the form of the real notes
 * that ship with the build.
 */
import { expect, test } from 'vitest'
import { type ReleaseNote, ReleaseNotes } from './ReleaseNotes.ts'
import { releaseNotesFor } from './releaseNotesFor.ts'

const makeNote = (version: string, date: string | null = '2026-09-08'): ReleaseNote => ({
  version,
  date,
  title: 'A release',
  sections: [{ kind: 'fixes', items: ['A fault is mended.'] }],
})

/**
 * Out of order on purpose for the sort. Compared as text, "0.1.10" would rank below "0.1.9".
 */
const notes = [makeNote('0.3.0', null), makeNote('0.1.9'), makeNote('0.1.10'), makeNote('0.2.0')]

// The undated 0.3.0 shows up as current, but not among the previous ones. "0.1.9-next" is not
// three plain numbers, so every dated release is listed.
test.each([
  { running: '0.2.0', current: '0.2.0', previous: ['0.1.10', '0.1.9'] },
  { running: '0.2.1', current: undefined, previous: ['0.2.0', '0.1.10', '0.1.9'] },
  { running: '0.3.0', current: '0.3.0', previous: ['0.2.0', '0.1.10', '0.1.9'] },
  { running: '0.1.9-next', current: undefined, previous: ['0.2.0', '0.1.10', '0.1.9'] },
])(
  'version $running shows its own notes and the earlier ones',
  ({ running, current, previous }) => {
    const shown = releaseNotesFor(running, notes)
    expect(shown.current?.version).toBe(current)
    expect(shown.previous.map(({ version }) => version)).toEqual(previous)
  },
)

test('the notes of this build can all be shown', () => {
  const versions = ReleaseNotes.map(({ version }) => version)
  expect(new Set(versions).size).toBe(versions.length)
  for (const { version, date, title, sections } of ReleaseNotes) {
    expect(version).toMatch(/^(0|[1-9]\d*)(\.(0|[1-9]\d*)){2}$/)
    // A day that does not exist comes back as another date or throws, and either fails the test.
    if (date !== null) expect(new Date(date).toISOString().slice(0, 10)).toBe(date)
    expect(title.length).toBeLessThanOrEqual(120)
    expect(new Set(sections.map(({ kind }) => kind)).size).toBe(sections.length)
    for (const { items } of sections) expect(items).not.toHaveLength(0)
  }
})
