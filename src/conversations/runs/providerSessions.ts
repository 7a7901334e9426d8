import type { ConversationRecord, ProviderSession } from '../../shared/records/conversations.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'

/** The sessions with that of a run, which takes the place of the last one on its connection. */
export function recordProviderSession(
  { providerSessions }: Pick<ConversationRecord, 'providerSessions'>,
  { providerId, connectionId, accountScope }: RunProfile,
  sessionId: string,
  runId: string,
): ProviderSession[] {
  const others = providerSessions.filter(
    (session) => session.providerId !== providerId || session.connectionId !== connectionId,
  )
  return [
    ...others,
    {
      providerId,
      sessionId,
      historyRunId: runId,
      ...(connectionId && { connectionId }),
      ...(accountScope && { accountScope }),
    },
  ]
}

/** The session in which the model knows all that was said so far. */
export function resumableSession(
  { providerSessions, latestRunId }: ConversationRecord,
  { providerId, connectionId, accountScope }: RunProfile,
) {
  return providerSessions.find(
    (session) =>
      accountScope !== undefined &&
      session.accountScope === accountScope &&
      session.providerId === providerId &&
      session.connectionId === connectionId &&
      session.historyRunId === latestRunId,
  )?.sessionId
}
