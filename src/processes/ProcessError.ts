import { ProductError } from '../shared/errors/ProductError.ts'
import type { DiagnosticOrigin } from '../shared/records/diagnostics.ts'

/** What went wrong, with the words that follow the name of the process. */
export const ProcessProblems = {
  'not-ready': 'did not become ready',
  'start-failed': 'exited during startup',
  crashed: 'crashed',
  'given-up': 'is unavailable after repeated crashes',
  'timed-out': 'timed out',
  unavailable: 'is unavailable',
  stopped: 'stopped',
}
export type ProcessProblem = keyof typeof ProcessProblems

/** A background process could not answer, whatever it was asked. */
export class ProcessError extends ProductError {
  readonly problem: ProcessProblem

  /** `process`: by which name the log knows it. */
  constructor(problem: ProcessProblem, message: string, process: DiagnosticOrigin) {
    super(problem === 'stopped' ? 'cancelled' : 'runtime-unavailable', message, { process })
    this.problem = problem
  }
}
