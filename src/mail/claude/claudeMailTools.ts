/*
 * Builds the names of the connector tools that read a mailbox and cuts them down to those that the
 * user's patterns permit.
 */
import type { MailAccount } from '../../shared/records/emailTriage.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'

const gmail = (operation: string) => `mcp__claude_ai_Gmail__${operation}`
const microsoft = (operation: string) => `mcp__claude_ai_Microsoft_365__${operation}`

export const searchThreads = gmail('search_threads')
export const getMessage = gmail('get_message')
export const getThread = gmail('get_thread')
export const searchOutlook = microsoft('outlook_email_search')
export const readResource = microsoft('read_resource')

const readTools: Record<MailAccount['provider'], string[]> = {
  gmail: [gmail('list_labels'), searchThreads, getMessage, getThread],
  'microsoft-mail': [microsoft('get_me'), searchOutlook, readResource],
}

/** The tools that read this mailbox and that the user allows. */
export function mailReadTools({ provider }: MailAccount, allowed: readonly string[]) {
  // A tool needs just one matching pattern, and with an empty `allowed` the list comes back empty.
  // The order is that of the table above, not of the patterns.
  return readTools[provider].filter((tool) =>
    allowed.some((pattern) => matchesToolPattern(pattern, tool)),
  )
}
