import type { CalendarEntry } from '../sources/calendars.ts'
import type { MailEntry } from '../sources/mailbox.ts'
import type { WorldContent } from '../writeWorld.ts'
import { linkedInPages } from './linkedIn.ts'
import { ordinaryDays } from './ordinaryDays.ts'
import { museumAddress } from './people.ts'
import { files, museumEvents, museumMail, workEvents, workMail } from './theseDays.ts'

/** Something out of the ordinary, which only those get who ask for it: see `odd/`. */
export interface OddCase {
  workMail?: MailEntry[]
  museumMail?: MailEntry[]
  workEvents?: CalendarEntry[]
  museumEvents?: CalendarEntry[]
}

interface Options {
  seed?: number
  /** For each working day; 30 make some thousands. */
  threadsADay?: number
  odd?: OddCase[]
}

const address = 'anna.berg@birkholm.example'

/**
 * Four months of Anna Berg, who leads a maker of wooden furniture with 240 people and sits on a museum's
 * board. What matters to her happens around today; the rest is ordinary.
 */
export function tellStory({ seed = 1, threadsADay, odd = [] }: Options = {}): WorldContent {
  const { mail, events } = ordinaryDays(seed, { threadsADay })
  return {
    mail: [
      {
        service: 'gmail',
        address,
        name: 'Anna Berg',
        messages: [...mail, ...workMail(), ...odd.flatMap((each) => each.workMail ?? [])],
      },
      {
        service: 'outlook',
        address: museumAddress,
        messages: [...museumMail(), ...odd.flatMap((each) => each.museumMail ?? [])],
      },
    ],
    calendar: [
      {
        service: 'google',
        address,
        name: 'Anna Berg',
        events: [...events, ...workEvents(), ...odd.flatMap((each) => each.workEvents ?? [])],
      },
      {
        service: 'outlook',
        address: museumAddress,
        events: [...museumEvents(), ...odd.flatMap((each) => each.museumEvents ?? [])],
      },
    ],
    files,
    browser: { tabs: ['https://news.example/'], pages: linkedInPages() },
  }
}
