/*
 * Decides which tools a briefing run may be given for mail and browser research. The names come
 * from fixed lists, and the user's patterns only pick from them, so a broad pattern can't bring in
 * a tool that isn't listed.
 */
import { claudeBrowserToolNames } from '../../runtime/connectors/browserResearch.ts'
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'

const outlook = 'mcp__claude_ai_Microsoft_365__'
const gmail = 'mcp__claude_ai_Gmail__'
const codexOutlook = 'mcp__codex_microsoft_outlook_email__'

/** With what the briefing may read mail, by connector. */
const mailTools = {
  'microsoft-mail': [
    ...['get_me', 'outlook_email_search', 'read_resource'].map((name) => outlook + name),
    ...['search_messages', 'fetch_messages_batch'].map((name) => codexOutlook + name),
  ],
  gmail: [
    ...['list_labels', 'search_threads', 'get_message', 'get_thread'].map((name) => gmail + name),
    ...['search_email_ids', 'batch_read_email'].map((name) => `mcp__codex_gmail__${name}`),
  ],
}

/**
 * Every family other than `google-workspace` counts as Microsoft mail. The mail check looks for
 * the returned key among the connectors a run has read, so the keys of `mailTools` must match
 * those ids.
 */
export function mailConnectorOf({ providerFamily }: RunExternalAccount): keyof typeof mailTools {
  return providerFamily === 'google-workspace' ? 'gmail' : 'microsoft-mail'
}

/** Of the tools that the user allows: those for this mailbox. */
export function toolsForMailbox(account: RunExternalAccount, allowed: readonly string[]) {
  // May be empty though another mailbox has tools; the mail check then fails that batch.
  return allowedOf(mailTools[mailConnectorOf(account)], allowed)
}

export function allMailTools(allowed: readonly string[]) {
  return allowedOf(Object.values(mailTools).flat(), allowed)
}

/** Mail, and pages in the user's browser. */
export function researchTools(allowed: readonly string[]) {
  return allowedOf([...Object.values(mailTools).flat(), ...claudeBrowserToolNames], allowed)
}

function allowedOf(names: readonly string[], allowed: readonly string[]) {
  // Sorted, so the order in which tools are listed above has no effect on the result.
  return names
    .filter((name) => allowed.some((pattern) => matchesToolPattern(pattern, name)))
    .toSorted()
}
