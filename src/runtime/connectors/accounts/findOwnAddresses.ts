import { asMap } from '../../../shared/asMap.ts'
import { unwrapConnectorAnswer } from '../unwrapConnectorAnswer.ts'

interface IdentityLookup {
  toolName: string
  input: Record<string, unknown>
}

/** One answer tells it for both. */
const whoAmI = { toolName: 'mcp__claude_ai_Microsoft_365__get_me', input: {} }

/**
 * By which call each connector tells whose account it is. The calendar's comes before that of the
 * mailbox, from which mail may go out under several addresses.
 */
export const identityLookups: Record<string, IdentityLookup> = {
  'google-calendar': { toolName: 'mcp__claude_ai_Google_Calendar__list_calendars', input: {} },
  gmail: {
    toolName: 'mcp__claude_ai_Gmail__search_threads',
    input: { query: 'in:sent', pageSize: 10 },
  },
  'microsoft-mail': whoAmI,
  'microsoft-calendar': whoAmI,
}

const mostItems = 100
const deepest = 8

/**
 * The addresses of an account's owner in the answer to such a call, the likeliest first; none when they
 * could be somebody else's.
 */
export function findOwnAddresses(connectorId: string, output: unknown) {
  const objects = objectsIn(unwrapConnectorAnswer(output))
  if (connectorId === 'gmail') return senders(objects)
  if (connectorId === 'google-calendar') {
    const calendars = objects.filter(({ primary, isPrimary }) =>
      [primary, isPrimary].some((value) => value === true || value === 'true'),
    )
    return firstAddress(calendars, ['id', 'email', 'emailAddress', 'address'])
  }
  return firstAddress(objects, [
    'userPrincipalName',
    'primaryEmail',
    'emailAddress',
    'email',
    'mail',
  ])
}

/** Takes threads in which the user has written. */
function senders(objects: Record<string, unknown>[]) {
  const threads = objects.flatMap(({ messages }) =>
    Array.isArray(messages) ? [messages.map((message) => asMap(message) ?? {})] : [],
  )
  // Many write from several addresses.
  const sent = threads.flat().filter(({ labelIds }) => isListed(labelIds, 'SENT'))
  if (sent.length > 0) return mostFrequent(sent.flatMap(senderOf))

  // Whoever has a part in all of them. The first sender of one would be whoever began it.
  const parts = threads
    .map((messages) => new Set(messages.filter(({ labelIds }) => !labelIds).flatMap(senderOf)))
    .filter((part) => part.size > 0)
  const [first, ...others] = parts
  const shared = [...(first ?? [])].filter((sender) => others.every((part) => part.has(sender)))
  return shared.length === 1 ? shared : []
}

function senderOf({ sender, from }: Record<string, unknown>) {
  return addressIn(sender) ?? addressIn(from) ?? []
}

function isListed(list: unknown, entry: string) {
  return Array.isArray(list) && list.includes(entry)
}

function mostFrequent(names: string[]) {
  const count = (name: string) => names.filter((other) => other === name).length
  return [...new Set(names)].sort((a, b) => count(b) - count(a))
}

function firstAddress(objects: Record<string, unknown>[], names: string[]) {
  for (const object of objects) {
    for (const name of names) {
      const address = addressIn(object[name])
      if (address) return [address]
    }
  }
  return []
}

/** "Ada <ada@example.com>", or the address alone. */
function addressIn(value: unknown) {
  if (typeof value !== 'string') return
  const [, named, alone] =
    /<([^\s<>@]+@[^\s<>@]+\.[^\s<>@]+)>\s*$|^\s*([^\s<>@]+@[^\s<>@]+\.[^\s<>@]+)\s*$/.exec(value) ??
    []
  return (named ?? alone)?.toLowerCase()
}

/** All maps in an answer, the outer ones first. */
function objectsIn(value: unknown, depth = 0): Record<string, unknown>[] {
  if (depth > deepest) return []
  const map = asMap(value)
  const inner = Array.isArray(value) ? value : Object.values(map ?? {})
  return [
    ...(map ? [map] : []),
    ...inner.slice(0, mostItems).flatMap((each) => objectsIn(each, depth + 1)),
  ]
}
