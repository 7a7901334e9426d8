import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  type AiProfileApplyResult,
  type AiProfiles,
  type AiProfileUpdate,
  sameAiProfileSelection,
} from '../../shared/records/aiProfiles.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'

/** The profiles that a routine engine keeps; null where a routine uses the default. */
interface RoutineProfiles {
  aiProfiles(): Promise<AiProfiles['routines']>
  setAiProfile(routineId: RoutineId, profile: RunProfile | null): Promise<void>
  /** The default is another AI now, which takes over what waits. */
  followNewDefault(routineId: RoutineId): Promise<void>
}

type Defaults = Omit<AiProfiles, 'routines'>

interface Needs {
  read(): Promise<Defaults>
  save(defaults: Defaults): Promise<void>
  /** Missing while there are no routines. */
  routines(): RoutineProfiles | undefined
}

/** Which AI the work of one workspace uses, where the user says nothing else. */
export class AiProfileDefaults {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(): Promise<AiProfiles> {
    const [defaults, routines] = await Promise.all([this.#needs.read(), this.#readRoutines()])
    return { ...defaults, routines }
  }

  /** Saves all that it can, and names the routines whose choice is not saved. */
  async apply({ routineOverrides, ...defaults }: AiProfileUpdate): Promise<AiProfileApplyResult> {
    const { routines, ...earlier } = await this.read()
    await this.#needs.save(defaults)
    const hasNewDefault = backgroundProvider(earlier) !== backgroundProvider(defaults)
    const failedRoutineIds: RoutineId[] = []
    for (const routine of routines) {
      const { routineId } = routine
      const { profile } = routineOverrides.find((one) => one.routineId === routineId) ?? routine
      const isFollowing = hasNewDefault && !routine.profile && !profile
      if (isSame(routine.profile, profile) && !isFollowing) continue
      try {
        const engine = this.#needs.routines()
        await (isFollowing
          ? engine?.followNewDefault(routineId)
          : engine?.setAiProfile(routineId, profile))
        routine.profile = profile
      } catch (failure) {
        diagnostics.capture('storage.failed', failure, { stage: 'storage' })
        failedRoutineIds.push(routineId)
      }
    }
    return { state: { ...defaults, routines }, failedRoutineIds }
  }

  /** They are kept elsewhere, and must not hold up the choice for conversations. */
  async #readRoutines() {
    try {
      return (await this.#needs.routines()?.aiProfiles()) ?? []
    } catch (failure) {
      diagnostics.capture('storage.failed', failure, { stage: 'storage' })
      return []
    }
  }
}

function backgroundProvider({ backgroundOverride, defaultProfile }: Defaults) {
  return (backgroundOverride ?? defaultProfile).providerId
}

function isSame(a: RunProfile | null, b: RunProfile | null) {
  return a && b ? sameAiProfileSelection(a, b) : a === b
}
