/** The time zone of the computer, which may change while the application runs. */
export class SystemTimezone {
  timezone() {
    return new Intl.DateTimeFormat().resolvedOptions().timeZone
  }
}
