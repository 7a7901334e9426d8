import { ProductError } from '../shared/errors/ProductError.ts'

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

  constructor(problem: ProcessProblem, message: string) {
    super(problem === 'stopped' ? 'cancelled' : 'runtime-unavailable', message)
    this.problem = problem
  }
}
