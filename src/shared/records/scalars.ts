import * as z from 'zod'

export const recordIdSchema = z.string().min(1).max(200)

/** An instant, written with "Z". */
export const utcDateTimeSchema = dateTimeSchema({ offset: false })

/** An instant, written with "Z" or with the user's offset from UTC. */
export const offsetDateTimeSchema = dateTimeSchema({ offset: true })

/** People and models leave out the seconds. */
function dateTimeSchema(form: { offset: boolean }) {
  const patterns = [form, { ...form, precision: -1 }].map((form) => z.regexes.datetime(form).source)
  return z
    .string()
    .regex(new RegExp(patterns.join('|')), 'Invalid ISO datetime')
    .meta({ format: 'date-time' })
}

/**
 * Whatever mail servers take: guests' sign-in names hold "#", automatic senders use many signs, and
 * letters may be of any script. A stricter rule would lose the whole list that holds such an address.
 */
export const emailAddressSchema = z.email({ pattern: /^[^\s@]+@[^\s@]+$/ })

/** A local date without time or zone: `YYYY-MM-DD`. */
export const calendarDateSchema = z.iso.date()

/** A time of day: `HH:MM`, from 00:00 to 23:59. */
export const localTimeSchema = z.string().regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/)

/** A SHA-256 digest as `sha256Hex` writes it. */
export const hexDigestSchema = z.string().regex(/^[a-f0-9]{64}$/)

/** The name that the user gives the assistant. */
export const agentDisplayNameSchema = z
  .string()
  .trim()
  .min(1)
  .max(80)
  .regex(/^[^\u0000-\u001f\u007f]*$/, 'Agent name cannot contain control characters')

export const countSchema = z.int().min(0)
