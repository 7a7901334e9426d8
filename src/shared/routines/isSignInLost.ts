import type { RoutineProblem } from '../records/routineProgress.ts'

/** Whether the AI itself has refused who is signed in: no source is at fault that was being read. */
export function isSignInLost({ cause, diagnostics = [] }: RoutineProblem) {
  const failures = [...(cause ? [cause] : []), ...diagnostics]
  return (
    failures.length > 0 &&
    failures.every(({ stage, code }) => stage === 'runtime' && code === 'authentication')
  )
}
