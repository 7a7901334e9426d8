import { asMap } from '../../../shared/asMap.ts'
import { unwrapConnectorAnswer } from '../unwrapConnectorAnswer.ts'

interface IdentityLookup {
  toolName: string
  input: Record<string, unknown>
}

/** One answer tells it for both. */
const whoAmI = { toolName: 'mcp__claude_ai_Microsoft_365__get_me', input: {} }

/** By which call each connector tells whose account it is. */
export const identityLookups: Record<string, IdentityLookup> = {
  gmail: {
    toolName: 'mcp__claude_ai_Gmail__search_threads',
    input: { query: 'in:sent', pageSize: 10 },
  },
  'google-calendar': { toolName: 'mcp__claude_ai_Google_Calendar__list_calendars', input: {} },
  'microsoft-mail': whoAmI,
  'microsoft-calendar': whoAmI,
}

const mostItems = 100
const deepest = 8

/** The owner's address in the answer to such a call; nothing when it could be somebody else's. */
export function findAccountAddress(connectorId: string, output: unknown) {
  const objects = objectsIn(unwrapConnectorAnswer(output))
  if (connectorId === 'gmail') return senderOfAll(objects)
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

/**
 * Whoever has a part in every thread that the user has written in. The first sender of one would be
 * whoever began it.
 */
function senderOfAll(objects: Record<string, unknown>[]) {
  const threads = objects
    .filter(({ messages }) => Array.isArray(messages))
    .map(({ messages }) => new Set((messages as unknown[]).flatMap(senderOf)))
    .filter((senders) => senders.size > 0)
  const [first, ...others] = threads
  const shared = [...(first ?? [])].filter((sender) => others.every((each) => each.has(sender)))
  return shared.length === 1 ? shared[0] : undefined
}

/** Of a message that the user may have sent. */
function senderOf(message: unknown) {
  const { sender, from, labelIds } = asMap(message) ?? {}
  if (Array.isArray(labelIds) && !labelIds.includes('SENT')) return []
  return addressIn(sender) ?? addressIn(from) ?? []
}

function firstAddress(objects: Record<string, unknown>[], names: string[]) {
  for (const object of objects) {
    for (const name of names) {
      const address = addressIn(object[name])
      if (address) return address
    }
  }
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
