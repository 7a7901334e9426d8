/*
 * Pins down how tool names are turned into connector, capability and access, with the expected
 * values written as one string per row. The tables cover Claude's connectors, other servers and
 * the second provider; the last two tests cover the tool that depends on its input and the account
 * ids. Many rows hold words that fit several patterns, so they fail when the order of the patterns
 * changes.
 */
import { expect, test } from 'vitest'
import { classifyTool } from './classifyTool.ts'
import { connectorAccountId } from './connectorIds.ts'

/**
 * A null operation stays null, which lets a row say that the tool belongs to no connector.
 */
const describe = (providerId: string, toolName: string, input?: Record<string, unknown>) => {
  const operation = classifyTool(providerId, toolName, input)
  return operation && [operation.connectorId, operation.capability, operation.access].join(' ')
}

// The send_reply_draft row fits the patterns for send, draft and reply alike; it must count as
// sending, since the mail goes out. The create_reply_draft row must remain a draft, although it
// also holds "reply".
test.each<[string, string | null]>([
  ['Gmail__search_threads', 'gmail email.search read'],
  ['Gmail__get_message', 'gmail email.read read'],
  ['Gmail__list_labels', 'gmail email.metadata.read read'],
  ['Gmail__search_and_delete_threads', 'gmail email.modify mutation'],
  ['Gmail__create_draft', 'gmail email.draft.create mutation'],
  ['Gmail__send_draft', 'gmail email.send mutation'],
  ['Gmail__send_reply_draft', 'gmail email.send mutation'],
  ['Gmail__forward_message', 'gmail email.send mutation'],
  ['Gmail__reply_to_message', 'gmail email.reply mutation'],
  ['Google_Calendar__respond_to_event', 'google-calendar calendar.rsvp mutation'],
  ['Google_Drive__search', 'google-drive files.read read'],
  ['Google_Drive__share_file', 'google-drive external.write mutation'],
  ['Microsoft_365__get_me', 'microsoft-mail account.identity.read read'],
  ['Microsoft_365__outlook_create_reply_draft', 'microsoft-mail email.draft.create mutation'],
  ['Microsoft_365__outlook_find_available_time', 'microsoft-calendar calendar.search read'],
  ['Microsoft_365__chat_message_search', 'microsoft-365 files.read read'],
  ['Acme_CRM__list_customers', 'acme-crm external.read read'],
])('what Claude’s %s does', (name, expected) => {
  expect(describe('anthropic', `mcp__claude_ai_${name}`)).toBe(expected)
})

// A server that merely has "gmail" in its name gets the prefix mcp- and thereby none of the mail
// capabilities.
test.each<[string, string, string | null]>([
  ['anthropic', 'mcp__my_gmail__search', 'mcp-my-gmail external.read read'],
  ['anthropic', 'mcp__claude-in-chrome__navigate', 'browser-research external.read read'],
  ['anthropic', 'mcp__claude-in-chrome__upload_image', 'browser-research external.write mutation'],
  ['anthropic', 'Visualize', 'visualize external.write mutation'],
  ['anthropic', 'mcp__tav__memory_read', null],
  ['anthropic', 'Bash', null],
  ['openai', 'mcp__codex_gmail__get_profile', 'gmail account.identity.read read'],
  ['openai', 'mcp__codex_gmail__batch_read_email', 'gmail email.read read'],
  ['openai', 'mcp__codex_google_drive__fetch', 'google-drive files.read read'],
  ['openai', 'mcp__codex_browser__perform_action', 'browser-research external.write mutation'],
  ['openai', 'mcp__claude_ai_Gmail__search_threads', null],
])('%s: what %s does', (providerId, toolName, expected) => {
  expect(describe(providerId, toolName)).toBe(expected)
})

test('one tool reads mail and meetings, as its input says', () => {
  // Without a uri, the input itself is left out, as in a list of tools. An empty object would be a
  // different case and give microsoft-365.
  const read = (uri?: string) =>
    describe('anthropic', 'mcp__claude_ai_Microsoft_365__read_resource', uri ? { uri } : undefined)
  expect([
    read(),
    read(' MAIL:///messages/1'),
    read('calendar:///events/1'),
    read('file:///a'),
  ]).toEqual([
    'microsoft-mail email.read read',
    'microsoft-mail email.read read',
    'microsoft-calendar calendar.search read',
    'microsoft-365 files.read read',
  ])
})

test('connectors of one account share its id, others have one of their own', () => {
  const accountOf = (toolName: string) => classifyTool('anthropic', toolName)?.accountId
  // Gmail and Drive must come out under the same id.
  expect(accountOf('mcp__claude_ai_Gmail__search')).toBe(connectorAccountId('google-drive'))
  expect(accountOf('mcp__claude_ai_Acme_CRM__search')).toBe('anthropic:acme-crm')
})
