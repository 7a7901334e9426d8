import type { MailAccount } from '../../shared/records/emailTriage.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'

/** Calls one tool of ChatGPT's apps; what is refused or fails is thrown. */
export type CallCodexTool = (call: {
  runId: string
  mode: RunMode
  toolName: string
  input: Record<string, unknown>
  signal?: AbortSignal
}) => Promise<unknown>

const servers = { gmail: 'codex_gmail', 'microsoft-mail': 'codex_microsoft_outlook_email' }

export function codexMailTool({ provider }: MailAccount, operation: string) {
  return `mcp__${servers[provider]}__${operation}`
}
