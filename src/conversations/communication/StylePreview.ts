/*
 * Runs one short AI stage that answers a fixed prompt in an unsaved style and returns the sample
 * with the provider and model behind it. One preview holds the single running slot from its start
 * to its end, and its abort controller links cancelling to the stage. Cancels that match no
 * running preview are remembered by id, so a request that arrives after its own cancel is refused.
 * Failures are sorted into cancelled, too late and all others before they reach the caller.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runAiStage } from '../../runtime/stages/runAiStage.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type {
  CommunicationPreview,
  CommunicationStyle,
} from '../../shared/records/communication.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { previewScenarioPrompt } from '../../shared/runtime/rewriteCommunicationPreviewRun.ts'

interface Needs {
  workspaceId: string
  registry: RuntimeRegistry
  capacity: AiCapacityArbiter
  /** What the workspace's AI work uses. */
  defaultProfile(): Promise<RunProfile>
}

const timeoutMs = 60_000
const longestSample = 12_000
/**
 * Ids whose preview never comes would otherwise pile up for as long as the program runs.
 */
const rememberedCancels = 100

/** Lets the user hear a style of speaking before saving it, one sample at a time. */
export class StylePreview {
  #needs: Needs
  #running: { id: string; stop: AbortController } | null = null
  /** A request to cancel may come before the request that it means. */
  #cancelled = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async generate(id: string, preferences: CommunicationStyle) {
    // The remembered cancel is used up here, so the same id may be asked for again afterwards.
    if (this.#cancelled.delete(id)) throw previewCancelled()
    if (this.#running) throw new ProductError('conflict', 'A style preview is already running.')
    const stop = new AbortController()
    // Taken before the first await, so a second request can't slip in between the check and this
    // line.
    this.#running = { id, stop }
    const startedAt = performance.now()
    const durationMs = () => Math.round(performance.now() - startedAt)
    try {
      const preview = await this.#ask(preferences, stop.signal)
      diagnostics.emit('communication.preview', { outcome: 'completed', durationMs: durationMs() })
      return preview
    } catch (failure) {
      const isLate = failure instanceof RoutineStageError && failure.failureCode === 'timeout'
      // The abort is asked first, because a cancelled stage may fail with an error of some other
      // kind.
      const outcome = stop.signal.aborted ? 'cancelled' : isLate ? 'timeout' : 'failed'
      const fields = { outcome, durationMs: durationMs() } as const
      diagnostics.capture('communication.preview-failed', failure, fields)
      // Throws the reason given to abort, which is the error for a cancelled preview, instead of
      // whatever the stage made of it.
      stop.signal.throwIfAborted()
      if (!isLate) throw failure
      const message = "The sample took longer than a minute. Try again when you're ready."
      throw new ProductError('runtime-unavailable', message, {}, { cause: failure })
    } finally {
      this.#running = null
    }
  }

  /** Without an id, whichever is under way. Answers whether there was one. */
  cancel(id = this.#running?.id) {
    if (id === undefined) return false
    // The slot is not freed here: generate does that once the stage has ended, so until then a new
    // preview still meets the conflict.
    if (this.#running?.id === id) {
      this.#running.stop.abort(previewCancelled())
      return true
    }
    this.#cancelled.add(id)
    // A set keeps the order of insertion, so its first entry is the oldest. With 100 ids
    // remembered, the next new one pushes out the first.
    const [oldest] = this.#cancelled
    if (this.#cancelled.size > rememberedCancels) this.#cancelled.delete(oldest!)
    return false
  }

  async #ask(preferences: CommunicationStyle, signal: AbortSignal): Promise<CommunicationPreview> {
    const { workspaceId, registry, capacity, defaultProfile } = this.#needs
    const profile = await defaultProfile()
    const lease = await capacity.acquireRunCapacity('interactive', profile)
    // No lease means that the preview is refused at once instead of waiting for its turn.
    if (!lease) {
      const message = 'Your AI is busy. Try the style preview again shortly.'
      throw new ProductError('runtime-unavailable', message)
    }
    // The sample is to show the style alone, so it sees nothing of the workspace.
    const workspacePath = await mkdtemp(join(tmpdir(), 'tav-style-preview-'))
    // From here on, success, failure and cancelling all pass through the cleanup below.
    try {
      const { text, configuration } = await runAiStage(registry, {
        workspaceId,
        workspacePath,
        profile,
        signal,
        timeoutMs,
        mode: 'communication-preview',
        prompt: previewScenarioPrompt,
        communication: { preferences, overrides: '', revision: 'preview' },
        execution: { maxTurns: 1, toolFree: true },
      })
      // Trimmed before it is cut, so blank space neither uses up the length nor passes for a
      // sample.
      const sample = cutText(text.trim(), longestSample)
      if (sample === '') {
        throw new ProductError('runtime-unavailable', 'The sample came back empty. Try again.')
      }
      // What the stage reports as in effect goes before the profile that was asked for, as the two
      // may differ.
      const { providerId, modelId } = configuration?.effective ?? profile
      return { text: sample, providerId, modelId }
    } finally {
      lease.release()
      // With force, a folder that is already gone is no error and can't hide the outcome of the
      // stage.
      await rm(workspacePath, { recursive: true, force: true })
    }
  }
}

function previewCancelled() {
  return new ProductError('cancelled', 'Preview cancelled.')
}
