import { access, constants, stat } from 'node:fs/promises'
import {
  type AgentCommandLimits,
  type AgentCommandResult,
  runAgentCommand,
} from './runAgentCommand.ts'

/** What an agent's program says of itself, which holds as long as its file stays the same. */
export class ProgramIdentity {
  #limits: AgentCommandLimits
  #last: { file: string; answer: Promise<AgentCommandResult> } | null = null

  constructor(limits: AgentCommandLimits) {
    this.#limits = limits
  }

  /** Null when there is nothing to run. */
  async ask(path: string) {
    const status = await stat(path).catch(() => null)
    if (!status?.isFile() || !(await isExecutable(path))) return null
    const file = [path, status.ino, status.size, status.mtimeMs].join()
    if (this.#last?.file !== file) {
      this.#last = { file, answer: runAgentCommand(path, ['--version'], this.#limits) }
    }
    const { answer } = this.#last
    const result = await answer
    // It may have failed for a reason that passes.
    if (result.failure && this.#last?.answer === answer) this.#last = null
    return result
  }
}

async function isExecutable(path: string) {
  return access(path, constants.X_OK).then(
    () => true,
    () => false,
  )
}
