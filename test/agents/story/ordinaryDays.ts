/*
 * Fills a span of days with made-up meetings and mail threads, drawn from short lists by a seeded
 * generator. All choices take their numbers from one sequence, so one more or one fewer draw, or a
 * new order of draws, changes everything told after it. Dates are written relative to today, but
 * weekends are found by the real calendar, which is why the same seed tells something else on
 * another day.
 */
import type { CalendarEntry } from '../sources/calendars.ts'
import { type MailEntry, nameOf } from '../sources/mailbox.ts'
import { anna, david, emma, farid, partners } from './people.ts'

interface Topic {
  subject(number: number): string
  /** Who writes first, and then in turns. */
  texts: string[]
}

/**
 * Texts begin in lower case because they follow "Dear NAME, " in the same sentence. Even positions
 * are the partner's, odd ones Anna's.
 */
const topics: Topic[] = [
  {
    subject: (number) => `Offer ${number}: chairs for the dining room`,
    texts: [
      'could you send us an offer for 60 oak chairs by the end of the week?',
      'gladly. I will send you the offer by tomorrow.',
      'it has arrived, thank you. We decide next week.',
    ],
  },
  {
    subject: (number) => `Delivery ${number}`,
    texts: [
      'the lorry is two hours late. Could somebody still be at the gate at six?',
      'Farid will wait for it.',
    ],
  },
  {
    subject: (number) => `Invoice ${number}`,
    texts: ['please find our invoice attached. It is due within 30 days.'],
  },
  {
    subject: (number) => `Samples for project ${number}`,
    texts: [
      'the samples are on their way. I will call you once they are with you.',
      'they look good. Could you tell me the price for 400 metres?',
      'it is 31 per metre. The offer holds for four weeks.',
      'then we take them.',
    ],
  },
  {
    subject: (number) => `Question about order ${number}`,
    texts: [
      'is it too late to change the colour of the last ten tables?',
      'no, we varnish them next week. I will tell the workshop.',
    ],
  },
]

const meetings = ['Call with', 'Workshop tour for', 'Prices for next year with', 'Samples from']
const slots = ['10:30', '13:30', '15:00']

/**
 * What fills the weeks around the days that matter: read mail and meetings that are over, or far ahead.
 * The same seed tells the same on the same day.
 */
export function ordinaryDays(seed: number, { from = -90, through = 30, threadsADay = 3 } = {}) {
  const random = makeRandom(seed)
  // `random` stays below 1, so the index never passes the last item. An empty list would give
  // undefined in spite of the `!`.
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  const mail: MailEntry[] = []
  const events: CalendarEntry[] = []
  for (let day = from; day <= through; day++) {
    // These days have a story of their own.
    if (isWeekend(day) || (day >= -3 && day <= 9)) continue
    const at = (time: string, shift = 0) => `today${signed(day + shift)} ${time}`

    // The filter makes its three draws before the first meeting of the day makes any.
    for (const slot of slots.filter(() => random() < 0.6)) {
      const partner = pick(partners)
      events.push({
        title: `${pick(meetings)} ${nameOf(partner)}`,
        start: at(slot),
        minutes: pick([30, 45, 60]),
        organizer: random() < 0.5 ? partner : anna,
        attendees: [anna, partner, ...(random() < 0.3 ? [pick([david, emma, farid])] : [])],
      })
    }
    for (let count = 0; day < 0 && count < threadsADay; count++) {
      const partner = pick(partners)
      const { subject, texts } = pick(topics)
      // Every thread adds at least one mail, so the growing count gives each thread a number of
      // its own and keeps subjects apart.
      const title = subject(2000 + mail.length)
      for (const [index, text] of texts.entries()) {
        // A thread that would reach into the last days ends before them.
        if (day + index > -4) break
        // Her own messages carry no `from`, only a `to`.
        const isOwn = index % 2 === 1
        const [writer, reader] = isOwn ? [anna, partner] : [partner, anna]
        mail.push({
          at: at(`${pick(['08', '10', '14', '16'])}:${pick(['05', '20', '45'])}`, index),
          ...(!isOwn && { from: partner }),
          to: [isOwn ? partner : anna],
          subject: index ? `Re: ${title}` : title,
          text: `Dear ${nameOf(reader).split(' ')[0]}, ${text} ${nameOf(writer)}`,
        })
      }
    }
  }
  return { mail, events }
}

const signed = (days: number) => (days < 0 ? String(days) : `+${days}`)

function isWeekend(day: number) {
  const date = new Date()
  // `setDate` carries over into other months, also with zero or negative days.
  date.setDate(date.getDate() + day)
  // Sunday is 0 and Saturday 6, the only two days that 6 divides.
  return date.getDay() % 6 === 0
}

/** Numbers from 0 to 1, always the same ones after the same seed. */
function makeRandom(seed: number) {
  let state = seed
  return () => {
    // `| 0` wraps the sum to 32 bits, so the state never grows beyond what the bit operations can
    // hold.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)
    // `>>> 0` makes the number unsigned; without it, half of the results would be negative.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
