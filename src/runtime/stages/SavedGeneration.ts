/*
 * Saves one model answer under a digest of the question's evidence, implementation and profile,
 * and gives it back as long as it still fits. `read` parses the stored text, checks it against the
 * same plan and profile that made the key, and removes it when it doesn't fit. `write` checks the
 * account and the size first, so an answer that fails either check is not stored. Without a store,
 * `read` finds nothing and `write` still makes its checks.
 */
import * as z from 'zod'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type RunConfiguration,
  type RunProfile,
  runConfigurationSchema,
  runProfileSchema,
  sameRunProfile,
} from '../../shared/records/runProfiles.ts'
import { RoutineStageError } from '../RoutineStageError.ts'
import type { AiPlan } from './RetryAllowance.ts'

const savedGenerationSchema = z.object({
  key: z.string(),
  evidenceRevision: z.string(),
  implementationRevision: z.string(),
  profile: runProfileSchema.nullable(),
  /** Null when the run gave nothing usable. */
  value: z.json(),
  configuration: runConfigurationSchema.nullable(),
})

/** What a routine's run has saved under digests for its later turns. */
export interface StageStore {
  /**
   * Null when nothing is saved under the key; `SavedGeneration.read` then returns before it calls
   * its guard.
   */
  read(key: string): Promise<string | null>
  write(key: string, value: string): Promise<unknown>
  remove(key: string): Promise<unknown>
}

export interface Generated {
  value: unknown
  configuration?: RunConfiguration
}

/**
 * Compared with the length of the whole JSON text, key and profile included, not of the value
 * alone. Counted in UTF-16 units, not bytes.
 */
const longestRecord = 512_000

/** Keeps what a model has generated from the same evidence for the same question, valid or not. */
export class SavedGeneration {
  #plan: AiPlan
  #profile: RunProfile | null
  #key: string
  #store: StageStore | undefined

  constructor(plan: AiPlan, profile: RunProfile | undefined, store: StageStore | undefined) {
    const { evidenceRevision, implementationRevision } = plan
    // Takes just the two revisions out of the plan, since `write` spreads this object into the
    // record.
    this.#plan = { evidenceRevision, implementationRevision }
    this.#profile = runProfileSchema.nullable().parse(profile ?? null)
    const named = ['evidence-output-1', evidenceRevision, implementationRevision, this.#profile]
    // A change to either revision or to the profile gives another key, so older answers are simply
    // not found.
    this.#key = sha256Hex(JSON.stringify(named))
    this.#store = store
  }

  /** By which the retries of this question are counted. */
  get retryPlan(): AiPlan {
    // Puts the profile into the evidence digest, so that another model or account for the same
    // evidence has a count of its own.
    const { evidenceRevision, implementationRevision } = this.#plan
    return {
      evidenceRevision: sha256Hex(JSON.stringify([evidenceRevision, this.#profile])),
      implementationRevision,
    }
  }

  /** `guard` comes before any change. */
  async read(guard: () => Promise<void>): Promise<Generated | undefined> {
    const text = await this.#store?.read(this.#key)
    if (!text) return
    // A record of another shape gives undefined here and is treated like one that doesn't fit.
    const saved = savedGenerationSchema.safeParse(parseJson(text)).data
    if (saved && this.#fits(saved)) {
      return { value: saved.value, configuration: saved.configuration ?? undefined }
    }
    // When the guard rejects, the record stays where it is.
    await guard()
    await this.#store?.remove(this.#key)
  }

  async write({ value, configuration }: Generated) {
    // A missing configuration passes here, but `#fits` later takes such a record only with a null
    // value, unless no profile was chosen.
    if (configuration && !this.#isAsRequested(configuration)) {
      throw new RoutineStageError(
        'authentication',
        'The selected provider account changed during generation.',
      )
    }
    const text = JSON.stringify({
      key: this.#key,
      ...this.#plan,
      profile: this.#profile,
      value: value ?? null,
      configuration: configuration ?? null,
    } satisfies Record<keyof z.infer<typeof savedGenerationSchema>, unknown>)
    if (text.length > longestRecord) {
      throw new RoutineStageError(
        'invalid-output',
        'The generated result exceeded its bounded output size.',
      )
    }
    await this.#store?.write(this.#key, text)
  }

  /**
   * Compares the record's own fields again, although the key was made from the same ones. A null
   * value without a configuration fits too, so a run that gave nothing is remembered as well.
   */
  #fits(saved: z.infer<typeof savedGenerationSchema>) {
    const { evidenceRevision, implementationRevision } = this.#plan
    return (
      saved.key === this.#key &&
      saved.evidenceRevision === evidenceRevision &&
      saved.implementationRevision === implementationRevision &&
      sameRunProfile(saved.profile, this.#profile) &&
      (this.#isAsRequested(saved.configuration) ||
        (saved.value === null && saved.configuration === null))
    )
  }

  /** Whether it came from the chosen AI and account. */
  #isAsRequested(configuration: RunConfiguration | null) {
    const profile = this.#profile
    // Without a chosen profile, whatever configuration the run had will do.
    if (!profile) return true
    if (!configuration || !sameRunProfile(configuration.requested, profile)) return false
    // The request must match, and so must what really ran: a fallback to another model of the same
    // provider and account passes, but another provider doesn't.
    const { providerId, connectionId, accountScope } = configuration.effective
    return (
      providerId === profile.providerId &&
      agree(connectionId, profile.connectionId) &&
      agree(accountScope, profile.accountScope)
    )
  }
}

/** One that isn't named may be any. */
function agree(one: string | undefined, other: string | undefined) {
  return !one || !other || one === other
}
