import type { SourceAccess } from '../../shared/records/sources.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'
import { recordedProblem } from '../recovery/workDependencies.ts'
import { admittedScopes } from './AdmittedSources.ts'
import type { TurnOwner } from './TurnOwner.ts'

/**
 * The accounts that a turn reads: `all` that the routine covers, those that an earlier turn of the
 * work has `admitted`, or only those at which the recovered runs have failed.
 */
export type SourceTargets = 'all' | 'admitted' | SourceAccess[]

export async function sourcesToRead(owner: TurnOwner): Promise<SourceTargets> {
  const work = await owner.check()
  if (work.routineId !== 'task-capture') return 'all'
  const failed = (await recoveredProblems(owner)).flatMap(({ sourceAccess }) => sourceAccess ?? [])
  if (failed.length) return failed
  return Object.values(admittedScopes(work)).some(({ range }) => range) ? 'admitted' : 'all'
}

/** The resources whose accounts must be looked for again, since they could not be found. */
export async function discoveriesToRepeat(owner: TurnOwner) {
  if (routineOfStep(owner.run) !== 'task-capture') return []
  const problems = await recoveredProblems(owner)
  return [...new Set(problems.flatMap(({ sourceDiscovery }) => sourceDiscovery ?? []))]
}

async function recoveredProblems(owner: TurnOwner) {
  const works = await owner.recoveredWorks()
  return works.flatMap((work) => recordedProblem(work) ?? [])
}
