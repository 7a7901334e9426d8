import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { ActiveRun, RunEvent } from '../../shared/records/runs.ts'

export interface ConversationRun extends ActiveRun {
  workspaceId: string
  profile: RunProfile
  /** Its place among the runs that the AI account may have at once. */
  lease: { release(): void }
}

/** What the user said in a run. An answer has its question, without which "Yes" says nothing. */
export interface UserStatement {
  question: string | null
  text: string
}

type Questions = Extract<RunEvent, { type: 'interaction' }>['questions']

interface Entry {
  run: ConversationRun
  guidedMessageId: string | null
  questions: Map<string, Questions>
  statements: UserStatement[]
}

/** The conversation runs under way, each with all that ends with it. */
export class ActiveConversationRuns {
  #entries = new Map<string, Entry>()

  begin(run: ConversationRun, prompt: string) {
    const statements = [{ question: null, text: prompt }]
    this.#entries.set(run.runId, { run, guidedMessageId: null, questions: new Map(), statements })
  }

  /** Gives the run's lease back. Answers nothing for a run that has ended already. */
  end(runId: string) {
    const entry = this.#entries.get(runId)
    this.#entries.delete(runId)
    entry?.run.lease.release()
    return entry?.run
  }

  /** For another workspace: what these runs still report belongs to none of its conversations. */
  endAll() {
    for (const runId of [...this.#entries.keys()]) this.end(runId)
  }

  find(runId: string) {
    return this.#entries.get(runId)?.run
  }

  /** Oldest first. */
  ofWorkspace(workspaceId: string) {
    return [...this.#entries.values()]
      .map(({ run }) => run)
      .filter((run) => run.workspaceId === workspaceId)
  }

  ofConversation(workspaceId: string, conversationId: string) {
    return this.ofWorkspace(workspaceId).find((run) => run.conversationId === conversationId)
  }

  /** The queued message that takes over from the run's response; null takes the redirect back. */
  guide(runId: string, messageId: string | null) {
    const entry = this.#entries.get(runId)
    if (entry) entry.guidedMessageId = messageId
  }

  guidedMessage(runId: string) {
    return this.#entries.get(runId)?.guidedMessageId ?? null
  }

  /** Keeps the questions of a run until the user answers. */
  ask(runId: string, requestId: string, questions: Questions) {
    this.#entries.get(runId)?.questions.set(requestId, questions)
  }

  /** The answers stand by the ids of their questions. */
  answer(runId: string, requestId: string, answers: Record<string, string[]>) {
    const entry = this.#entries.get(runId)
    for (const { id, title } of entry?.questions.get(requestId) ?? []) {
      const text = answers[id]?.join('\n')
      if (text) entry?.statements.push({ question: title, text })
    }
    entry?.questions.delete(requestId)
  }

  /** All that the user said in the run, in order: by these words changes of tasks are judged. */
  statements(runId: string): readonly UserStatement[] {
    return this.#entries.get(runId)?.statements ?? []
  }
}
