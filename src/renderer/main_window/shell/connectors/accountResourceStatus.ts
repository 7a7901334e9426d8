/*
 * Reduces the state of one resource, over several accounts, to a single label and tone. Each
 * included account is judged by itself, and the results count as one only if their labels agree.
 */
import type {
  AccountResource,
  ExternalAccount,
} from '../../../../shared/records/externalAccounts.ts'

interface Status {
  label: string
  tone: 'neutral' | 'attention' | 'connected'
}

const neutral = (label: string): Status => ({ label, tone: 'neutral' })
const attention = (label: string): Status => ({ label, tone: 'attention' })

/** How the mail, the calendars or the files of some accounts stand, in a few words. */
export function accountResourceStatus(
  accounts: readonly ExternalAccount[],
  resource: AccountResource,
): Status {
  const [first, ...others] = accounts
    .filter(({ included }) => included)
    .map((account) => statusOf(account, resource))
  if (!first) return neutral('Not selected')
  // "Connected" beside "Access off" gives "Check connections"; a single account keeps its own
  // status, as `every` holds for an empty list.
  return others.every(({ label }) => label === first.label) ? first : attention('Check connections')
}

function statusOf({ identityState, resources }: ExternalAccount, resource: AccountResource) {
  const routes = resources.filter((route) => route.resource === resource)
  const readable = routes.filter(({ enabled, readEnabled }) => enabled && readEnabled)
  // Looks at routes that are switched off too, so a needed sign-in is reported before "Access
  // off".
  const isAny = (state: string) => routes.some(({ connectionState }) => connectionState === state)
  // The first match wins, so the order of these checks is the order of urgency.
  if (routes.length === 0) return neutral('Not connected')
  if (identityState === 'changed') return attention('Review account')
  if (isAny('authentication-required')) return attention('Sign in needed')
  if (readable.length === 0) return neutral('Access off')
  if (identityState !== 'verified') return neutral('Not checked')
  if (readable.some(({ connectionState }) => connectionState === 'connected')) {
    return { label: 'Connected', tone: 'connected' } as const
  }
  return isAny('unavailable') ? attention('Unavailable') : neutral('Not checked')
}
