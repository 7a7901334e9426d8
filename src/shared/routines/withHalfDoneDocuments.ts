import type { RoutineProblem } from '../records/routineProgress.ts'

export const mostNamed = 5

/** A problem that also names the documents where changes may be half done. */
export function withHalfDoneDocuments(problem: RoutineProblem, paths: string[]): RoutineProblem {
  const names = [...new Set(paths)].slice(0, mostNamed).map((path) => `“${path}”`)
  if (!names.length) return problem
  const look = `Some changes may be half done. Look at ${names.join(', ')}.`
  return { ...problem, resolution: `${problem.resolution} ${look}`.slice(0, 500) }
}
