import type { IndexedDocument } from '../shared/memory/memoryDocument.ts'
import type { BriefingMeeting } from '../shared/records/briefing.ts'
import type { MailAddress } from '../shared/records/emailTriage.ts'

/** By address in small letters. */
export type KnownNames = ReadonlyMap<string, string>

/** How people are called: in the memory, else by themselves in their mail. */
export function knownNames(
  people: readonly Pick<IndexedDocument, 'title' | 'frontmatter'>[],
  senders: readonly MailAddress[],
): KnownNames {
  const ofMemory = people.flatMap(({ title: name, frontmatter: { email, emails } }) =>
    addressesIn([email, emails]).map((address) => ({ address, name })),
  )
  return new Map(
    [...senders, ...ofMemory]
      // Some programs give the address in place of the name.
      .filter(({ name }) => name.trim() && !name.includes('@'))
      .map(({ address, name }) => [address, name.trim()]),
  )
}

function addressesIn(fields: unknown[]) {
  const text = JSON.stringify(fields).toLowerCase()
  return text.match(/[^\s"'<>,;()[\]\\]+@[^\s"'<>,;()[\]\\]+/g) ?? []
}

/** The meeting with the names of all who are known; what its calendar says comes first. */
export function nameAttendees<Meeting extends Pick<BriefingMeeting, 'attendees' | 'attendeeNames'>>(
  meeting: Meeting,
  known: KnownNames,
): Meeting {
  const { attendees, attendeeNames: own } = meeting
  const names = attendees.flatMap((attendee) => {
    const name = own?.[attendee] ?? known.get(attendee.toLowerCase())
    return name ? [[attendee, name]] : []
  })
  return names.length ? { ...meeting, attendeeNames: Object.fromEntries(names) } : meeting
}
