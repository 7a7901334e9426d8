/*
 * Turns the admitted accounts into prompt text: an introduction, one line for each account in the
 * given order, then the rules for choosing among them. Without accounts it returns a single
 * warning instead, and a missing argument counts as none.
 */
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'

/** Which of the user's accounts a run may use, and which one is meant when none is named. */
export function externalAccountInstructions(accounts: readonly RunExternalAccount[] = []) {
  if (accounts.length === 0) {
    return 'No external account is active for this run. Do not claim that mail or calendar access is available.'
  }
  return [
    'The product has admitted these external accounts for this run:',
    ...accounts.map(describeAccount),
    "An account's role applies to the whole provider account, mail and calendar alike. Explicit work or personal requests go to the matching account. An unqualified read may use all admitted accounts. For an otherwise unqualified send, reply or calendar change, the primary account is the only default.",
    "Every change resolves to exactly one account. When there is no primary account or the role is ambiguous, ask one concise question to choose the account. Never switch accounts silently, and never take a permission on one resource for the account's identity.",
  ].join('\n')
}

/**
 * A primary work account with mail and calendar becomes '- google-workspace; work; primary;
 * resources: mail, calendar'. An account that is not primary is called active, the word the rules'
 * default for changes does not name.
 */
function describeAccount({ providerFamily, role, primary, resources }: RunExternalAccount) {
  return [
    `- ${providerFamily}`,
    role === 'unassigned' ? 'role not assigned' : role,
    primary ? 'primary' : 'active',
    `resources: ${resources.join(', ')}`,
  ].join('; ')
}
