const isChosen = process.env.TZ !== undefined

/** The time zone of the computer, which may change while the application runs. */
export class SystemTimezone {
  timezone() {
    // Node.js reads the zone once, and again when this variable is touched. One that was set at the
    // start is the user's choice.
    if (!isChosen) delete process.env.TZ
    return new Intl.DateTimeFormat().resolvedOptions().timeZone
  }
}
