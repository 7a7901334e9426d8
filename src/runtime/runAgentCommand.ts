import { type ExecFileException, execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { SourceFailure, SourceFailureCode } from '../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../shared/node/errors/classifySourceFailure.ts'

export interface AgentCommandLimits {
  timeoutMs: number
  /** Of each output stream. */
  maximumBytes: number
  /** Where it runs; without it, where Tavrin was started. */
  folder?: string
}

export interface AgentCommandResult {
  /** What the program printed, also before it failed. */
  stdout: string
  stderr: string
  /** Null when it ended by itself, and without an error. */
  failure: SourceFailure | null
}

const startProgram = promisify(execFile)

/** Runs one short command of an AI agent's program. Never fails: the result says what went wrong. */
export async function runAgentCommand(
  program: string,
  commandArguments: readonly string[],
  { timeoutMs, maximumBytes, folder }: AgentCommandLimits,
): Promise<AgentCommandResult> {
  try {
    const output = await startProgram(program, commandArguments, {
      cwd: folder,
      timeout: timeoutMs,
      // A program may ignore SIGTERM, and would then be waited for past its time.
      killSignal: 'SIGKILL',
      maxBuffer: maximumBytes,
      windowsHide: true,
    })
    return { ...output, failure: null }
  } catch (error) {
    const { stdout = '', stderr = '' } = error as ExecFileException
    return { stdout, stderr, failure: commandFailure(error as ExecFileException) }
  }
}

const failureCodes: Record<string, SourceFailureCode> = {
  ENOENT: 'not-found',
  EACCES: 'permission',
  EPERM: 'permission',
  ERR_CHILD_PROCESS_STDIO_MAXBUFFER: 'invalid-output',
}

function commandFailure(error: ExecFileException): SourceFailure {
  // Only the time limit kills the program and leaves no other reason.
  const code = error.killed ? 'timeout' : failureCodes[error.code ?? '']
  if (code) return { stage: 'runtime', code, count: 1 }
  const failure = classifySourceFailure(error, 'runtime')
  return failure.code === 'unknown' ? { ...failure, code: 'provider-stopped' } : failure
}
