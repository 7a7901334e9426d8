/** The date so many days later, or earlier. */
export function shiftLocalDate(date: string, days: number) {
  // At noon of UTC no change of clocks leads to another day.
  const time = new Date(`${date}T12:00:00Z`)
  time.setUTCDate(time.getUTCDate() + days)
  return time.toISOString().slice(0, 10)
}
