import * as z from 'zod'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { claudeWebHost } from '../providerHosts.ts'

const accountSchema = z.object({
  loggedIn: z.boolean(),
  authMethod: z.unknown().optional(),
  email: z.unknown().optional(),
  orgId: z.unknown().optional(),
})
export type ClaudeAccount = z.infer<typeof accountSchema>

/** What the agent says of its account, between whatever else it prints; null when that is unclear. */
export function readClaudeAccount(output: string): ClaudeAccount | null {
  const accounts = objectsIn(output).flatMap((object) => accountSchema.safeParse(object).data ?? [])
  const distinct = new Set(accounts.map((account) => JSON.stringify(account)))
  return distinct.size === 1 ? accounts[0]! : null
}

/** Signed in with a key or another cloud, where no subscription pays. Older programs don't tell how. */
export function isWithoutSubscription({ loggedIn, authMethod }: ClaudeAccount) {
  return loggedIn && typeof authMethod === 'string' && authMethod !== claudeWebHost
}

/** Stands for the account; null for one that doesn't belong to a subscription of Claude. */
export function claudeAccountScope({ authMethod, email, orgId }: ClaudeAccount) {
  const address = typeof email === 'string' ? email.trim().toLowerCase() : ''
  if (authMethod !== claudeWebHost || !address) return null
  return sha256Hex(`${address}\0${typeof orgId === 'string' ? orgId : ''}`)
}

/** Each begins in a line of its own, and may go on over several. */
function objectsIn(output: string) {
  const objects: unknown[] = []
  let lines: string[] = []
  for (const line of output.split('\n').map((text) => text.trimEnd())) {
    if (line.startsWith('{')) lines = []
    lines.push(line)
    if (!line.endsWith('}') || line.startsWith(' ')) continue
    objects.push(parseJson(lines.join('\n')))
    lines = []
  }
  return objects
}
