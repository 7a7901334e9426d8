import type { ActiveConversationRuns } from '../../conversations/runs/ActiveConversationRuns.ts'

/** What the user has said in a run; nothing when no message of theirs has started it. */
export function readInstruction(
  activeRuns: Pick<ActiveConversationRuns, 'find' | 'statements'>,
  runId: string,
) {
  const run = activeRuns.find(runId)
  const statements = activeRuns
    .statements(runId)
    .map(({ question, text }) => ({ question, text: text.normalize('NFKC').trim() }))
  return run && statements.some(({ text }) => text) ? { run, statements } : undefined
}
