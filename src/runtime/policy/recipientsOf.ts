import { addressParser } from 'postal-mime'
import { asMap } from '../../shared/asMap.ts'
import { compareTexts } from '../../shared/compareTexts.ts'

/** Members that say who gets something, under the many names that connectors have for them. */
const recipientMember =
  /^((to|cc|bcc|forward|reply)(to|recipients?|addresse?s?|e?mails?)?|recipients?|attendees?|guests?|invitees?|participants?|organizer|e?mails?|e?mailaddress(es)?|(channel|chat)s?(ids?|names?)?|domain)$/

/**
 * Members whose texts address nobody: what the call is about, whose account it is, what is written.
 * A calendar isn't among them: it may be somebody else's, who reads what is written there.
 */
const otherMember =
  /^((reply)?message|thread|event|draft|account|file|folder|label|attachment)?ids?$|^(uri|url|from|sender|query|location|body|content|text|html|subject|title|summary|description|comment|snippet)$/

/** How connectors say that a file is for everybody, and the members in which they say it. */
const everybody = /^(anyone(withlink)?|everyone|anonymous)$/
const audienceMember = /type|scope|audience|visibility|access|grantee|shar|permission/

/** From here on a text is no list of addresses. */
const longestList = 10_000

/**
 * Everybody to whom a call could make a connector send something, in lower case. An address counts
 * in whatever member it stands alone: a connector may know a name that isn't known here.
 */
export function recipientsOf(input: Record<string, unknown>) {
  return [...new Set(namesIn(input, ''))]
}

/** The same for the same mail, in whichever order it names its readers. */
export function withRecipientsInOrder(value: unknown, member = ''): unknown {
  if (typeof value === 'string') {
    const names = namesInText(value, member)
    return names.length > 1 ? names.sort() : value
  }
  if (Array.isArray(value)) {
    const items = value.map((item) => withRecipientsInOrder(item, member))
    const textOf = (item: unknown) => JSON.stringify(item)
    return namesIn(value, member).length > 1
      ? items.sort((a, b) => compareTexts(textOf(a), textOf(b)))
      : items
  }
  const members = Object.entries(asMap(value) ?? {})
  if (members.length === 0) return value
  return Object.fromEntries(
    members.map(([key, item]) => [key, withRecipientsInOrder(item, normalMember(key))]),
  )
}

function namesIn(value: unknown, member: string): string[] {
  if (typeof value === 'string') return namesInText(value, member)
  // A phone's.
  if (typeof value === 'number') return namesInText(String(value), member)
  if (Array.isArray(value)) return value.flatMap((item) => namesIn(item, member))
  const members = asMap(value) ?? {}
  return Object.entries(members).flatMap(([key, item]) => {
    // What a filter looks for gets nothing from it.
    if (key === 'criteria' || key === 'conditions') return []
    // As mail headers are written: { name: 'Bcc', value: 'ann@example.com' }.
    const isHeader = key === 'value' && typeof members.name === 'string'
    return namesIn(item, normalMember(isHeader ? String(members.name) : key))
  })
}

function namesInText(text: string, member: string) {
  if (recipientMember.test(member)) return parseNames(text)
  if (audienceMember.test(member) && everybody.test(normalMember(text))) return [normalMember(text)]
  if (otherMember.test(member) || !text.includes('@') || text.length > longestList) return []
  const names = parseNames(text)
  return names.every((name) => name.includes('@')) ? names : []
}

/** Connectors write the same name in several ways. */
export function normalMember(member: string) {
  return member.toLowerCase().replace(/[^a-z]/g, '')
}

/** Beside the addresses also names that hold one: a connector may read the text in another way. */
function parseNames(text: string) {
  return addressParser(text, { flatten: true })
    .flatMap(({ address = '', name }) =>
      address && !name.includes('@') ? [address] : [address, name],
    )
    .map((name) => name.trim().toLowerCase())
    .filter((name) => name !== '')
}
