/**
 * Words a timestamp as elapsed time by taking the first step that fits, so the steps must stay
 * sorted from largest to smallest.
 */
const steps = [
  { unit: 'day', minutes: 24 * 60 },
  { unit: 'hour', minutes: 60 },
  { unit: 'minute', minutes: 1 },
]

/** How long ago something was, in its largest unit. */
export function relativeTimeText(time: string, now: number) {
  const elapsed = (now - Date.parse(time)) / 60_000
  if (Number.isNaN(elapsed)) return 'Time unavailable'
  // With 90 minutes the day fails and the hour fits, which floors to "1 hour ago". Less than a
  // minute, or a time still to come, fits no step.
  const step = steps.find(({ minutes }) => elapsed >= minutes)
  if (!step) return 'Just now'
  const count = Math.floor(elapsed / step.minutes)
  return `${count} ${step.unit}${count === 1 ? '' : 's'} ago`
}
