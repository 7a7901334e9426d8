/*
 * Asks the source anew for the accounts of the run profile and throws `policy-blocked` if the
 * mailbox is no longer listed, so that work which took long does not go on with access that was
 * withdrawn.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isListedMailbox } from '../../shared/node/mail/mailThreadIdentity.ts'
import type { MailAccount } from '../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { TriageContext } from './TriageContext.ts'

/** Fails when the user has excluded the mailbox since the work began. */
export async function assertAccess(
  { source }: Pick<TriageContext, 'source'>,
  account: MailAccount,
  runProfile: RunProfile,
) {
  const { accounts } = await source.access(runProfile)
  if (isListedMailbox(account, accounts)) return
  throw new ProductError('policy-blocked', 'Account access changed.')
}
