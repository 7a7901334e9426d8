/**
 * Gives month and day in the user's locale; an unreadable time comes back unchanged.
 */
export function shortChangeDate(time: string | undefined) {
  if (!time) return 'No recorded change'
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return time
  return date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
}
