/*
 * Groups failures by account and provider, merges each group with mergeSourceFailures, and keeps
 * the last 128 of the outcome.
 */
import {
  type MailSourceFailure,
  mergeSourceFailures,
} from '../../../shared/errors/sourceFailure.ts'

const mostFailures = 128

/** Those of the same kind in the same mailbox as one. */
export function mergeMailFailures(failures: readonly MailSourceFailure[]): MailSourceFailure[] {
  const mailboxes = new Map<string, MailSourceFailure[]>()
  for (const failure of failures) {
    const key = JSON.stringify([failure.accountId, failure.provider])
    mailboxes.set(key, [...(mailboxes.get(key) ?? []), failure])
  }
  return [...mailboxes.values()]
    .flatMap((own) => {
      const { accountId, provider } = own[0]!
      // The mailbox fields come off before merging and go back on afterwards; the group's key
      // guarantees that they are equal throughout.
      const plain = own.map(({ accountId: _, provider: __, ...failure }) => failure)
      return mergeSourceFailures(plain).map((failure) => ({ ...failure, accountId, provider }))
    })
    .slice(-mostFailures)
}
