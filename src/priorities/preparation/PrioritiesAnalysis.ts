/*
 * Answers a question from a saved stage where one fits, and otherwise asks the generator, grounds
 * the answer and saves it. The key hashes the inputs, so other evidence or another run profile
 * leads to another stage. A saved answer is grounded again before use.
 */
import { hasTimeForStage } from '../../runtime/stages/stageBudgets.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { RunConfiguration } from '../../shared/records/runProfiles.ts'
import {
  type PictureEvidence,
  type PrioritiesAnalysisStage,
  prioritiesAnalysisStageSchema,
  type WorkingPicture,
  WorkingPictureContinuation,
  type WorkingPictureDraft,
} from '../../shared/records/workingPicture.ts'
import { groundPriorities } from '../groundPriorities.ts'
import type { PrioritiesGenerator } from './PrioritiesGenerator.ts'
import type { RefreshOptions } from './PrioritiesRefresh.ts'
import { runProfileKey } from './runProfileKey.ts'

interface Question extends RefreshOptions {
  picture: WorkingPicture
  inputRevision: string
  evidence: PictureEvidence[]
  localDate: string
  timezone: string
}

/** Finds priorities in the evidence. What was found is saved, so that a later turn need not ask again. */
export class PrioritiesAnalysis {
  #generator: Pick<PrioritiesGenerator, 'generate'>

  constructor(generator: Pick<PrioritiesGenerator, 'generate'>) {
    this.#generator = generator
  }

  async analyse(question: Question, signal: AbortSignal): Promise<WorkingPictureDraft> {
    const { execution, runProfile, evidence, picture, onConfiguration } = question
    const key = keyOf(question)
    // Checked on both sides of the work, because the turn may be aborted or lose its right to
    // commit while the work is awaited.
    const guarded = async <Result>(work: () => Promise<Result>) => {
      signal.throwIfAborted()
      await execution.commitGuard.assertCurrent()
      const result = await work()
      signal.throwIfAborted()
      await execution.commitGuard.assertCurrent()
      return result
    }

    const saved = readStage(await guarded(() => execution.stages.read(key)))
    if (saved && isReusable(saved, key, question)) {
      // The caller learns the configuration of the earlier run, just as after a new one.
      if (saved.configuration) onConfiguration(saved.configuration)
      return saved.generated
    }
    // Comes after the look at the saved stage, so a local-only turn, or one short of time, can
    // still use an earlier answer.
    if (execution.localOnly) throw new RoutineProviderRequired()
    if (!hasTimeForStage(execution, 'classification')) throw new WorkingPictureContinuation(picture)

    // Stays null if the generator reports no configuration; `isReusable` accepts that.
    let configuration: RunConfiguration | null = null
    const generated = await this.#generator.generate({
      ...question,
      responsibilities: picture.responsibilities,
      runProfile,
      signal,
      onConfiguration(used) {
        configuration = used
        onConfiguration(used)
      },
    })
    // Grounded before saving, since `isReusable` rejects a stage that grounding would still
    // change.
    const grounded = groundPriorities(generated, evidence)
    const stage: PrioritiesAnalysisStage = {
      version: 1,
      inputRevision: key,
      generated: grounded,
      configuration,
    }
    const text = JSON.stringify(stage)
    // Saved before returning, so that a later turn with the same key can find it.
    await guarded(() => execution.stages.write(key, text, 'working-picture'))
    return grounded
  }
}

/**
 * The order of the evidence counts too: the same items in another order give another key.
 */
function keyOf({ inputRevision, runProfile, evidence }: Question) {
  const items = evidence.map(({ id, sourceId, kind, title, text, revision }) => [
    id,
    sourceId,
    kind,
    title,
    text,
    revision,
  ])
  return sha256Hex(
    JSON.stringify(['priorities-analysis-v1', inputRevision, runProfileKey(runProfile), items]),
  )
}

function readStage(text: string | null) {
  // Text that does not fit the schema counts as no saved stage, which leads to a new generation.
  return text ? prioritiesAnalysisStageSchema.safeParse(parseJson(text)).data : undefined
}

function isReusable(
  { inputRevision, configuration, generated }: PrioritiesAnalysisStage,
  key: string,
  { runProfile, evidence }: Question,
) {
  // Without a configuration the key has to suffice; it already contains the run profile.
  const isOfProfile =
    !configuration || isSameJson(runProfileKey(configuration.requested), runProfileKey(runProfile))
  if (inputRevision !== key || !isOfProfile) return false
  try {
    // Grounding must leave the saved answer unchanged. If it would remove a quote or a priority,
    // the answer is not reused.
    return isSameJson(groundPriorities(generated, evidence), generated)
  } catch (failure) {
    // An evidence id that is no longer known only means asking again; other failures are passed
    // on.
    if (failure instanceof ProductError && failure.code === 'validation-failed') return false
    throw failure
  }
}
