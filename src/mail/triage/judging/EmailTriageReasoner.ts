/*
 * Puts questions about mail to the AI stage runner. Drafting builds its prompt here and then takes
 * the same way as a caller with a prompt of its own, through `run`, which chooses limits, starts
 * the stage and reports the configuration. No state is kept between questions.
 */
import { type AiStageRegistry, runAiStage } from '../../../runtime/stages/runAiStage.ts'
import { AgentRunBudgets, remainingTime } from '../../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MailThread, ReplyMode } from '../../../shared/records/emailTriage.ts'
import type { RunConfiguration, RunProfile } from '../../../shared/records/runProfiles.ts'
import type { MailRequest } from '../../MailSource.ts'
import { type ContextBlocks, joinDistinctBlocks } from './contextBlocks.ts'
import { mailPromptBudget, untrustedEvidencePreamble } from './promptBudget.ts'
import { threadEvidence } from './threadEvidence.ts'

interface Needs {
  registry: AiStageRegistry
  workspaceId: string
  workspacePath: string
}

export interface ReasoningRequest extends Pick<MailRequest, 'signal' | 'execution'> {
  runProfile: RunProfile
  /** What was really used for a run. */
  onConfiguration?(configuration: RunConfiguration): void
}

interface ReplyDraftRequest extends ReasoningRequest {
  thread: MailThread
  mode: ReplyMode
  context: ContextBlocks
}

/** Asks the AI about mail. It gets texts and no tool at all: a mail can't make it do anything. */
export class EmailTriageReasoner {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The text of a reply. */
  async draft({ thread, mode, context, ...request }: ReplyDraftRequest) {
    // The instruction stands before the evidence, and memory and mail are both labelled as such,
    // so that their text isn't read as part of the task.
    const { text } = await this.run(request, {
      stage: 'draft',
      attempt: 0,
      prompt: [
        untrustedEvidencePreamble,
        `Write a useful, natural ${mode} draft in the user's voice using their preferences. Do not invent commitments, completed work, availability or attachments. Output only the reply body as plain text, without commentary or code fences.`,
        'USER CONTEXT (evidence):',
        joinDistinctBlocks([context]),
        'THREAD (evidence):',
        draftEvidence(thread),
      ].join('\n'),
    })
    const body = text.trim()
    // An answer of nothing but white space is a failure, not an empty draft.
    if (body) return body
    throw new ProductError('runtime-unavailable', 'A reply could not be prepared. Try again.')
  }

  /** One question. A repair has less time than the first try. */
  async run(
    { runProfile, signal, execution, onConfiguration }: ReasoningRequest,
    {
      stage,
      attempt,
      prompt,
    }: { stage: 'classification' | 'draft'; attempt: number; prompt: string },
  ) {
    const { registry, workspaceId, workspacePath } = this.#needs
    // Attempt 0 takes the `classification` limits, also for a draft; attempt 1 and later take
    // those of `repair`.
    const { maxTurns, timeoutMs } = AgentRunBudgets[attempt > 0 ? 'repair' : 'classification']
    const answer = await runAiStage(registry, {
      workspaceId,
      workspacePath,
      mode: 'email-triage',
      prompt,
      signal,
      usageContext: { stage, attempt },
      profile: runProfile,
      timeoutMs: remainingTime(timeoutMs, execution),
      execution: { maxTurns, toolFree: true },
    })
    // Reported only after the stage has answered, and only when the answer names a configuration;
    // a run that throws reports nothing.
    if (answer.configuration) onConfiguration?.(answer.configuration)
    return answer
  }
}

/** The whole thread, unless no model could take that. */
function draftEvidence(thread: MailThread) {
  // Leaves out each `markdown` field, however deep in the thread, before the size is measured.
  const whole = JSON.stringify(thread, (key, value) => (key === 'markdown' ? undefined : value))
  // Measured in bytes, not characters: an "é" counts as two.
  const fits = Buffer.byteLength(whole) <= mailPromptBudget.promptBytes
  return fits ? whole : JSON.stringify(threadEvidence(thread))
}
