/*
 * Turns minutes into short texts and weekly values into the points of an SVG line, without any
 * state.
 */
import type { ValuePresentation } from '../../../../shared/records/valueMetrics.ts'

export const ValuePresentationNames: Record<ValuePresentation, string> = {
  summary: 'Summary',
  breakdown: 'By activity',
  trend: 'Weekly trend',
}

const workingDay = 480

/** Minutes as people say them, such as "3h 20m". */
export function formatMinutes(value: number) {
  // Rounding comes before the split, so the minutes can't read 60: 119.7 becomes 120 and then
  // "2h". Negative values become 0.
  const whole = Math.max(0, Math.round(value))
  const [hours, minutes] = [Math.floor(whole / 60), whole % 60]
  if (hours === 0) return `${minutes}m`
  return minutes === 0 ? `${hours}h` : `${hours}h ${minutes}m`
}

export function workingDaysText(value: number) {
  const days = value / workingDay
  // Matches the rounding to one decimal: 500 minutes show as 1 and take the singular, 510 are
  // 1.0625 days and read "1.1 working days".
  const isOne = Math.abs(days - 1) < 0.05
  const count = days.toLocaleString(undefined, { maximumFractionDigits: 1 })
  return `${count} working day${isOne ? '' : 's'}`
}

export const hasWorkingDay = (value: number) => value >= workingDay

/** The line through the values of some weeks, in a box of 120 by 32. */
export function sparklinePoints(values: readonly number[]) {
  if (values.length === 0) return '0,31 120,31'
  const largest = Math.max(1, ...values)
  // A single value would otherwise divide 0 by 0; with a step of 1 it lies at x = 0.
  const steps = Math.max(1, values.length - 1)
  return values
    .map((value, index) => {
      // SVG counts y downwards, so 0 lies at 30 and the largest value at 3: 10 and 20 give
      // "0.0,16.5 120.0,3.0".
      const [x, y] = [(index / steps) * 120, 30 - (value / largest) * 27]
      return `${x.toFixed(1)},${y.toFixed(1)}`
    })
    .join(' ')
}
