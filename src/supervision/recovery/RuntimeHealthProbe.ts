import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { sameWorkIdentity } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { profileOfWork } from './dependencyKeys.ts'
import {
  hasSameAccounts,
  isSourceReady,
  isSourceWithheld,
  type SourceCatalog,
} from './sourceHealth.ts'
import { dependencyResource, isRuntimeOnlyFailure, sourceAccessOf } from './workDependencies.ts'

interface Needs {
  runtime: Pick<RuntimeRegistry, 'bindProfile'> & {
    connection(profile: RunProfile): {
      runtime: { inspectHealth(): Promise<Pick<RuntimeHealth, 'status'>> }
    }
  }
  /** Whether somebody still wants to know about the work. */
  isCurrent(work: WorkRecord): Promise<boolean>
  /** What is known of the connectors and accounts; with `refresh`, the provider is asked again. */
  catalog(profile: RunProfile, refresh: boolean): Promise<SourceCatalog>
}

/** Finds out, without doing a work, whether what it has failed on can be used again. */
export class RuntimeHealthProbe {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Never fails: what can't be found out is not usable. */
  async probe(work: WorkRecord, signal: AbortSignal) {
    try {
      return await this.#inspect(work, signal)
    } catch {
      return false
    }
  }

  async #inspect(work: WorkRecord, signal: AbortSignal) {
    const { runtime, isCurrent, catalog } = this.#needs
    if (hasUnknownSource(work)) return false
    const profile = profileOfWork(work)
    const isWanted = async () => !signal.aborted && (await isCurrent(work))
    const isHealthy = async () => {
      const { status } = await runtime.connection(profile).runtime.inspectHealth()
      return status === 'healthy' && (await isWanted())
    }

    if (!(await isWanted())) return false
    const before = await runtime.bindProfile(profile)
    if (!(await isHealthy())) return false
    if (dependencyResource(work) && !isRuntimeOnlyFailure(work)) {
      const known = await catalog(profile, false)
      if (isSourceWithheld(known, work) || !(await isWanted())) return false
      const fresh = await catalog(profile, true)
      if (!isSourceReady(fresh, work) || !hasSameAccounts(known, fresh, work)) return false
      // The user may have changed something while the provider was asked.
      const last = await catalog(profile, false)
      if (!isSourceReady(last, work) || !hasSameAccounts(fresh, last, work)) return false
    }
    const after = await runtime.bindProfile(profile)
    return before.accountScope === after.accountScope && (await isHealthy())
  }
}

/** Whether a work is, as stored now, still the one that was to be examined. */
export function isSupervisedWorkCurrent(work: WorkRecord, stored: WorkRecord | null) {
  return (
    stored?.id === work.id &&
    stored.generation === work.generation &&
    stored.accountKey === work.accountKey &&
    stored.sourceScope === work.sourceScope &&
    sameWorkIdentity(stored, work) &&
    canGoOn(stored)
  )
}

/** A source that another AI provider has read can't be examined with this one. */
function hasUnknownSource(work: WorkRecord) {
  const { recoveryProblem } = work.checkpoint
  const isAboutSource =
    typeof recoveryProblem === 'object' &&
    recoveryProblem !== null &&
    'sourceAccess' in recoveryProblem
  return isAboutSource && !sourceAccessOf(work)
}
