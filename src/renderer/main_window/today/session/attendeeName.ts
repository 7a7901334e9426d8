/** Calendars write "Ben Ortiz <ben@company.example>", or the address alone. */
export const attendeeName = (attendee: string) => attendee.replace(/(?<=\S)\s*<[^>]*>$/, '')
