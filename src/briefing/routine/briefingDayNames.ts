/**
 * Words dates written as year-month-day, and counts with their noun, in short English for
 * summaries.
 */
const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ')

/** As in "Tuesday, May 6". */
export function longDayName(localDate: string) {
  // Noon UTC, also read back in UTC, keeps the machine's own zone from shifting the weekday.
  const date = new Date(`${localDate}T12:00:00Z`)
  const weekday = date.toLocaleDateString('en-US', { weekday: 'long', timeZone: 'UTC' })
  return `${weekday}, ${shortDayName(localDate)}`
}

/** As in "May 6". */
export function shortDayName(localDate: string) {
  const [, month, day] = localDate.split('-').map(Number)
  return `${months[month! - 1]} ${day}`
}

export function plural(count: number, one: string) {
  return `${count.toLocaleString()} ${count === 1 ? one : `${one}s`}`
}
