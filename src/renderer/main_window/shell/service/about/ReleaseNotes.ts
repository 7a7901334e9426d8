/**
 * Holds the release notes as plain data, along with the headings of their sections. The table of
 * headings also defines which kinds exist: a note takes its kinds from the table's keys, so a kind
 * without a heading does not compile.
 */
export const releaseSectionTitles = {
  new: 'What’s new',
  improvements: 'Improvements',
  fixes: 'Fixes',
  'known-issues': 'Known issues',
}

export interface ReleaseNote {
  /**
   * Three plain numbers such as "0.1.0", without the "v" that the card puts before it. The running
   * version is matched against this text exactly.
   */
  version: string
  /** Of the release, such as "2026-09-08"; null before it. */
  date: string | null
  /**
   * At most 120 characters, which the tests check.
   */
  title: string
  /**
   * The tests also demand that no kind comes twice and no section is empty.
   */
  sections: { kind: keyof typeof releaseSectionTitles; items: string[] }[]
}

/** What each release brought, told to its users; the newest first. */
export const ReleaseNotes: ReleaseNote[] = [
  {
    version: '0.1.0',
    date: null,
    title: 'Your day, prepared',
    sections: [
      {
        kind: 'new',
        items: [
          'Begin on Today: what comes next, your tasks, your calendar, and the mail that waits for you.',
          'Read a briefing before each meeting with people from outside.',
          'Talk with Tavrin about all that it may read, and let it draft your replies.',
          'Let Tavrin work by itself, and see on the page Work what it has done and what it leaves to you.',
          'Keep what you know about people, projects and meetings as documents in a folder of your own. Other programs can read them too.',
          'Press Ctrl+K, or ⌘K on a Mac, and find a memory while you type.',
          'See on the memory map how your documents belong together.',
          'Edit without worry: a change can be undone, and your text is kept when the file changes elsewhere meanwhile.',
          'Make a full backup and restore it into a new folder, or export the memory alone.',
        ],
      },
      {
        kind: 'known-issues',
        items: ['There is no installer yet, and Tavrin does not start by itself when you log in.'],
      },
    ],
  },
]
