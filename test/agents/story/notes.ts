/*
 * Gives the documents of a memory as Markdown texts by their paths. Small helpers put the front
 * matter before the texts on people, projects and meetings, and the days in paths and texts are
 * worked out from today at each call. Names in double brackets link to other documents by their
 * file name without folder and ending.
 */
import { settleTime } from '../sources/times.ts'

/**
 * Names must come without an hour: "monday-7" gives a plain date such as 2030-04-22, which fits
 * into a file name and which `shownDay` can extend with a time.
 */
const day = (name: string) => settleTime(name)

function shownDay(name: string) {
  // Noon without a zone is read as local time. The bare date would be read as midnight UTC, which
  // west of Greenwich is still the day before.
  const date = new Date(`${day(name)}T12:00`)
  // The fixed locale gives "May 1, 2030" whatever the language of the machine.
  return date.toLocaleDateString('en-US', { month: 'long', day: 'numeric', year: 'numeric' })
}

/**
 * The values stand unquoted in the front matter, so a line break, or a colon followed by a space,
 * would spoil it. The three dashes must be the very first characters of the text.
 */
const person = (company: string, email: string, text: string) =>
  `---\ntype: person\ncompany: ${company}\nemail: ${email}\n---\n\n${text}\n`

const project = (status: string, nextStep: string, text: string) =>
  `---\ntype: project\nstatus: ${status}\nnextStep: ${nextStep}\n---\n\n${text}\n`

/**
 * Takes the name of the day and not the date. The caller uses the same name for the path, and the
 * two must agree: on Wednesday, 1 May 2030, "monday-7" goes back two days to Monday and seven
 * more, to 2030-04-22 in both places.
 */
const meeting = (name: string, text: string) =>
  `---\ntype: meeting\ndate: ${day(name)}\n---\n\n${text}\n`

/** What Anna knows: the texts of her memory's documents, by their paths. */
export function notes(): Record<string, string> {
  // The birthday is three days from today, with the year cut off: "May 4, 2030" becomes "May 4".
  // The week plan names the Monday of the present week, which on a Sunday lies six days back. The
  // three documents under Notes have no front matter. A renamed path needs the same change in the
  // double brackets that point to it.
  return {
    'People/Ben Ortiz.md': person(
      'Ortiz Architects',
      'ben@ortiz-architects.example',
      'Architect of the [[Odense hall]]. Likes short answers, and a call when money is involved.',
    ),
    'People/Clara Lindqvist.md': person(
      'Sundbank',
      'clara.lindqvist@sundbank.example',
      'Our bank. Has lent us the money for the first hall. She decides up to 7 million alone.',
    ),
    'People/David Osei.md': person(
      'Birkholm',
      'david.osei@birkholm.example',
      'Leads our people. Looks for the new [[Head of sales]].',
    ),
    'People/Emma Novak.md': person(
      'Birkholm',
      'emma.novak@birkholm.example',
      `Our numbers. Prepares the board meetings. Her birthday is on ${shownDay('today+3').replace(/, \d+$/, '')}.`,
    ),
    'People/Farid Haddad.md': person(
      'Birkholm',
      'farid.haddad@birkholm.example',
      'Leads the workshop. Knows each machine, and is the first to know when a customer is unhappy.',
    ),
    'People/Grete Holm.md': person(
      'Holm & Partner',
      'grete.holm@holm-partner.example',
      'Chairs the board of the [[Harbour museum]].',
    ),
    'Projects/Odense hall.md': project(
      'active',
      'Choose between one and two floors',
      'The second hall, with room for a paint line.\n\n- Building 6.1 million, machines 2.3 million, reserve 0.8 million.\n- Two floors cost 900,000 more, but leave room for the second line.\n- [[Ben Ortiz]] plans it, [[Clara Lindqvist]] finances it.',
    ),
    'Projects/Head of sales.md': project(
      'active',
      'Meet Ida Maas and Tom Reiter',
      'Our head of sales retires in autumn. [[David Osei]] has three candidates. Hotels matter most.',
    ),
    'Projects/Hotel Astoria.md': project(
      'active',
      'Replace 40 chairs',
      'The largest hotel among our customers: 180 chairs in spring. Two more houses are planned for next year, with 400 chairs.',
    ),
    'Projects/Harbour museum.md': project(
      'active',
      'Decide on benches for the boat hall',
      'I am on the board, since my grandfather built boats there. [[Grete Holm]] looks for sponsors.',
    ),
    'Projects/Furniture fair, spring.md': project(
      'active',
      'Write to the new contacts',
      'Hall 4, stand 12. 85 new contacts, eleven offers.',
    ),
    'Projects/Showroom in Malmö.md': project(
      'active',
      'Sign the lease',
      'A place to sit in our chairs, near the station.',
    ),
    [`Meetings/${day('monday-7')} Leadership meeting.md`]: meeting(
      'monday-7',
      'With [[David Osei]], [[Emma Novak]] and [[Farid Haddad]].\n\n- The showroom in Malmö is off: the lease was cancelled.\n- Anna: "I will write the sentence on the margin for the board."\n- Farid will count the chairs that wobble.\n- Emma will ask the bank how long the offer holds.',
    ),
    [`Meetings/${day('monday-14')} Leadership meeting.md`]: meeting(
      'monday-14',
      'Orders are up by 7 %, the margin is at 11.2 %.\n\n- David will ask three agencies for the head of sales.\n- We decide about the second shift at the board meeting.',
    ),
    'Notes/Week plan.md': `# Week of ${shownDay('monday')}\n\n**Monday**\n\n- Leadership meeting: second shift\n\n**Tuesday**\n\n- Write the sentence on the margin\n\n**Wednesday**\n\n- Visit the workshop\n- Ask Farid about the varnish\n\n**Thursday**\n\n- Read the offers for the paint line\n\n**Friday**\n\n- Call my sister\n`,
    'Notes/How I decide.md':
      'What can be undone, I decide on the same day. What can’t, gets a night and one person who disagrees.\n',
    'Notes/Prices of oak.md':
      'Oak has become 6 % cheaper since spring, beech stays level. We buy for three months at a time.\n',
  }
}
