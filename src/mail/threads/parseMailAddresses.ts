import { asMap } from '../../shared/asMap.ts'
import { type MailAddress, mailAddressSchema } from '../../shared/records/emailTriage.ts'
import { firstText } from './extractMailBody.ts'

const longestName = 300

/** The people in an address field, however a connector writes them. What is no address is left out. */
export function parseMailAddresses(field: unknown): MailAddress[] {
  if (Array.isArray(field)) return field.flatMap(parseMailAddresses)
  if (typeof field === 'string') return splitAtCommas(field).flatMap((entry) => parseEntry(entry))
  const { emailAddress, address, email, name } = asMap(field) ?? {}
  if (emailAddress) return parseMailAddresses(emailAddress)
  return parseEntry(firstText(address, email) ?? '', firstText(name))
}

/** `"Berg, Anna" <anna@example.com>`, or the address alone. */
function parseEntry(entry: string, givenName?: string): MailAddress[] {
  const bracketed = /^(.*)<([^<>]*)>\s*$/s.exec(entry)
  const display = bracketed?.[1]?.trim() ?? ''
  const unquoted = /^"(.*)"$/s.exec(display)?.[1] ?? display
  const name = givenName ?? unquoted.replace(/\\(.)/gs, '$1')
  const address = (bracketed?.[2] ?? entry).trim()
  const { data } = mailAddressSchema.safeParse({ address, name: name.slice(0, longestName) })
  return data ? [data] : []
}

/** Names may hold commas, when they are quoted. */
function splitAtCommas(text: string) {
  return text.match(/(?:"(?:\\.|[^"\\])*"?|[^",])+/gs) ?? []
}
