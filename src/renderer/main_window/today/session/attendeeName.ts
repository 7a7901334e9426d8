interface Meeting {
  attendeeNames?: Record<string, string> | undefined
}

/** Calendars write "Ben Ortiz <ben@company.example>", or the address alone. */
export const attendeeName = ({ attendeeNames }: Meeting, attendee: string) =>
  attendeeNames?.[attendee] ?? attendee.replace(/(?<=\S)\s*<[^>]*>$/, '')
