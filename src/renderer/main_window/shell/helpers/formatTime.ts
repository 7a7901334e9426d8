import { isValidTimeZone } from '../../../../shared/records/timezones.ts'

/** The ways in which the window writes times; the language of the computer decides the rest. */
const forms = {
  /** 3:04 PM */
  time: { timeStyle: 'short' },
  /** Thu 3:04 PM */
  weekdayTime: { weekday: 'short', hour: 'numeric', minute: '2-digit' },
  /** 3:04 PM, as the next one begins */
  clockTime: { hour: 'numeric', minute: '2-digit' },
  /** 3:04 PM GMT+1 */
  zonedTime: { hour: 'numeric', minute: '2-digit', timeZoneName: 'short' },
  /** Thu, Mar 5, 3:04 PM */
  weekdayDateTime: {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  },
  /** Thu */
  weekday: { weekday: 'short' },
  /** Thursday */
  longWeekday: { weekday: 'long' },
  /** Thu, Mar 5 */
  weekdayDate: { weekday: 'short', month: 'short', day: 'numeric' },
  /** Thursday, March 5 */
  longWeekdayDate: { weekday: 'long', month: 'long', day: 'numeric' },
  /** Mar 5 */
  day: { month: 'short', day: 'numeric' },
  /** Mar 5, 3:04 PM */
  dayTime: { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' },
  /** Mar 5, 2026 */
  date: { dateStyle: 'medium' },
  /** March 5, 2026 */
  longDate: { dateStyle: 'long' },
  /** March 2026 */
  month: { month: 'long', year: 'numeric' },
  /** 2026-03-05, on every computer */
  isoDate: { locale: 'sv', dateStyle: 'short' },
  /** 15:04, on every computer */
  isoTime: { locale: 'sv', timeStyle: 'short' },
  /** Mar 5, 2026, 3:04 PM */
  dateTime: { dateStyle: 'medium', timeStyle: 'short' },
  /** Mar 5, 2026, 3:04:05 PM */
  exact: { dateStyle: 'medium', timeStyle: 'medium' },
} satisfies Record<string, Intl.DateTimeFormatOptions & { locale?: string }>

export type TimeForm = keyof typeof forms

const formatters = new Map<string, Intl.DateTimeFormat>()

/** A time as people read it. What is no time stays as it was written. */
export function formatTime(text: string, form: TimeForm, timeZone?: string) {
  const time = new Date(text)
  if (Number.isNaN(time.getTime())) return text
  // A date without a time is the same day everywhere.
  const isDate = /^\d{4}-\d\d-\d\d$/.test(text)
  return formatterFor(form, isDate ? 'UTC' : timeZone).format(time)
}

/** Making one takes longer than using it a hundred times. */
function formatterFor(form: TimeForm, timeZone: string | undefined) {
  const key = `${form} ${timeZone}`
  let formatter = formatters.get(key)
  if (!formatter) {
    // A new zone may be known to the application and not yet to the browser that shows the window.
    const isKnown = timeZone !== undefined && isValidTimeZone(timeZone)
    const { locale, ...options }: Intl.DateTimeFormatOptions & { locale?: string } = forms[form]
    formatter = new Intl.DateTimeFormat(locale, { ...options, ...(isKnown && { timeZone }) })
    formatters.set(key, formatter)
  }
  return formatter
}
