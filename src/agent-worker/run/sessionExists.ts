import { loadAgentSdk } from '../agentSdk.ts'

/** Whether the agent still has a session, since it sweeps old ones and then can't go on with them. */
export async function sessionExists(sessionId: string, workspacePath: string) {
  const { getSessionInfo, getSessionMessages } = await loadAgentSdk()
  const place = { dir: workspacePath }
  if (await getSessionInfo(sessionId, place)) return true
  // There is no info about one that began with an attachment alone.
  const [message] = await getSessionMessages(sessionId, { ...place, limit: 1 })
  return message !== undefined
}
