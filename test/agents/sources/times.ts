const days = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday']
const pattern = new RegExp(`^(today|${days.join('|')})([+-]\\d+)?(?: (\\d\\d):(\\d\\d))?$`)

/**
 * The moment, or the whole day, that a world names: "today 08:15", "today-2 17:30", "monday+7 09:00"
 * for Monday of next week, or "friday". Anything else is a date already.
 */
export function settleTime(text: string, now = new Date()) {
  const [, day, shift = '0', hour, minute] = pattern.exec(text) ?? []
  if (!day) return text
  const weekday = (now.getDay() + 6) % 7
  const fromToday = day === 'today' ? 0 : days.indexOf(day) - weekday
  const date = new Date(
    now.getFullYear(),
    now.getMonth(),
    now.getDate() + fromToday + Number(shift),
    Number(hour ?? 12),
    Number(minute ?? 0),
  )
  if (hour) return date.toISOString()
  const two = (part: number) => String(part).padStart(2, '0')
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
}
