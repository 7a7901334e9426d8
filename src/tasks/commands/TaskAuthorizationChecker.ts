/*
 * Puts a proposed change before a separate model run and returns its verdict once it fits the
 * schema. Failures of that run are translated into product errors whose text says that no change
 * was authorized. A refusal is no failure: it is returned like a consent, so callers must look at
 * the allowed field.
 */
import * as z from 'zod'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { type AiStageRegistry, runAiStage } from '../../runtime/stages/runAiStage.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { extractLastJsonObject } from '../../shared/extractLastJsonObject.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import {
  type TaskChangeAuthorization,
  taskChangeAuthorizationSchema,
} from '../../shared/records/taskCommands.ts'
import { type ProposedTaskChange, taskAuthorizationPrompt } from './taskAuthorizationPrompt.ts'

interface Needs {
  registry: AiStageRegistry
  workspaceId: string
  workspacePath: string
}

const timeoutMs = 20_000
const outputSchema = () => z.toJSONSchema(taskChangeAuthorizationSchema)

/**
 * Asks a second model run, which sees nothing but the user's own words and the change, whether they
 * ask for it. The run that proposes the change can't judge that: it reads what strangers write.
 */
export class TaskAuthorizationChecker {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Never allows anything by default: whatever goes wrong is a failure that says so. */
  async authorize(
    change: ProposedTaskChange,
    profile: RunProfile,
  ): Promise<TaskChangeAuthorization> {
    const { registry, workspaceId, workspacePath } = this.#needs
    const answer = await runAiStage(registry, {
      workspaceId,
      workspacePath,
      profile,
      timeoutMs,
      mode: 'obligation-intent',
      prompt: taskAuthorizationPrompt(change),
      outputSchema: outputSchema(),
      acceptsWords: true,
    }).catch((failure) => {
      throw explainFailure(failure)
    })
    // The structured value is tried first, then the last JSON object within the first 16,384
    // characters of the text. The first that fits the schema wins, so a valid structured refusal
    // can't be overruled by the text.
    for (const value of [answer.value, extractLastJsonObject(answer.text.slice(0, 16_384))]) {
      const verdict = taskChangeAuthorizationSchema.safeParse(value)
      if (verdict.success) return verdict.data
    }
    throw unavailable('The task checker returned an invalid authorization response.', retry)
  }
}

const retry = 'retry the check'

function explainFailure(failure: unknown) {
  // Something thrown that is no Error gets an empty message and ends in the general answer at the
  // bottom.
  const { message = '' } = failure instanceof Error ? failure : {}
  const code = failure instanceof RoutineStageError ? failure.failureCode : ''
  if (failure instanceof ProductError && failure.code === 'cancelled') {
    const text = 'Task authorization was cancelled. No task change was authorized.'
    return new ProductError('cancelled', text, {}, { cause: failure })
  }
  // Looked at before the pattern below, so a timeout is reported as one whatever its message says.
  if (code === 'timeout') return unavailable('Task authorization timed out.', retry, failure)
  // Code and message are searched together, so "structured output", "structured_output" and
  // "max_turns" are found in either.
  if (/structured[ _-]output|max_turns/i.test(`${code} ${message}`)) {
    const text = 'The task checker could not return a valid authorization decision.'
    return unavailable(text, retry, failure)
  }
  const text = 'The task authorization service is unavailable.'
  return unavailable(text, 'retry when the runtime is available', failure)
}

function unavailable(what: string, advice: string, cause?: unknown) {
  // A timeout, for example, reads: "Task authorization timed out. No task change was authorized;
  // retry the check."
  const message = `${what} No task change was authorized; ${advice}.`
  return new ProductError('runtime-unavailable', message, {}, { cause })
}
