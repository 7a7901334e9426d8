/*
 * Takes one dictation from prepare through recording to transcribe and hands back the spoken text.
 * The single active record carries the stage, the abort controller and the timer of that
 * dictation, and the microphone is enabled in the recording stage alone. A caller has to await
 * prepare before it sends sound under the same id. Cancelling and both time limits work through
 * the same controller, and whoever finishes a dictation clears its timer and frees the place.
 */
import type { WhisperTranscriber } from '../../library/transcription/WhisperTranscriber.ts'
import type { RequestOf } from '../../shared/contract/ChannelContract.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { DictationLimits } from '../../shared/records/dictation.ts'

/**
 * The stage moves forward only, from preparing to recording to transcribing. The timer field holds
 * first the limit for a forgotten recording, then the one for the transcription.
 */
interface ActiveDictation {
  id: string
  stage: 'preparing' | 'recording' | 'transcribing'
  startedAt: number
  stop: AbortController
  timer: NodeJS.Timeout
}

/** The window ends a recording by itself; one that it has forgotten ends here. */
const forgottenMs = DictationLimits.recordingMs + 60_000
/**
 * Bounds the memory for cancelled ids, of which many may never be prepared.
 */
const mostCancelled = 100

/** Writes down what the user says. The microphone is open only while it records. */
export class DictationService {
  #transcriber: Pick<WhisperTranscriber, 'available' | 'transcribeRecording'>
  #active: ActiveDictation | null = null
  /** A dictation may be cancelled before we hear that it begins. */
  #cancelled = new Set<string>()

  constructor(transcriber: Pick<WhisperTranscriber, 'available' | 'transcribeRecording'>) {
    this.#transcriber = transcriber
  }

  get microphoneEnabled() {
    return this.#active?.stage === 'recording'
  }

  /** From its answer on, the window may record. */
  async prepare(id: string) {
    // Taking the id out uses up the early cancel, so a later prepare with the same id goes
    // through.
    if (this.#cancelled.delete(id)) throw cancelledError()
    if (this.#active) throw new ProductError('conflict', 'Dictation is already in progress.')
    const dictation: ActiveDictation = {
      id,
      stage: 'preparing',
      startedAt: performance.now(),
      stop: new AbortController(),
      timer: setTimeout(() => this.cancel(id), forgottenMs),
    }
    // Set before the await, so that a second prepare meets the conflict and a cancel finds
    // something to stop.
    this.#active = dictation
    const isAvailable = await this.#transcriber.available()
    // A cancel during the wait has already freed the place. Without this check the window would be
    // told to record for a dictation that no longer exists.
    if (dictation.stop.signal.aborted) throw cancelledError()
    if (!isAvailable) {
      const message = 'Local speech recognition is unavailable. Reinstall Tavrin to restore it.'
      const failure = new ProductError('runtime-unavailable', message)
      this.#end(dictation)
      diagnostics.capture('dictation.failed', failure, durationOf(dictation))
      throw failure
    }
    dictation.stage = 'recording'
    diagnostics.emit('dictation.started', { outcome: 'started' })
  }

  async transcribe({ id, audioBase64 }: RequestOf<'dictation.transcribe'>) {
    const dictation = this.#active
    // Refuses an unknown or expired id, and also a second call for the same recording, whose stage
    // has moved on by then.
    if (dictation?.id !== id || dictation.stage !== 'recording') {
      throw new ProductError('cancelled', 'Dictation expired. Record your message again.')
    }
    dictation.stage = 'transcribing'
    // The limit for a forgotten recording must not strike during the transcription, which gets its
    // own full time.
    clearTimeout(dictation.timer)
    let isLate = false
    dictation.timer = setTimeout(() => {
      // The time limit and the user's cancel abort the same signal, so this flag is what tells
      // them apart afterwards.
      isLate = true
      dictation.stop.abort()
    }, DictationLimits.transcriptionMs)
    const { signal } = dictation.stop
    try {
      const recording = decodeAudio(audioBase64)
      const text = (await this.#transcriber.transcribeRecording(recording, signal)).trim()
      // Text that arrives in spite of an abort is dropped here.
      signal.throwIfAborted()
      if (text === '') {
        const message = 'No speech was detected. Try speaking closer to your microphone.'
        throw new ProductError('validation-failed', message)
      }
      diagnostics.emit('dictation.completed', { outcome: 'completed', ...durationOf(dictation) })
      return text
    } catch (failure) {
      // Asked before the signal, which is aborted in this case too and would turn the timeout into
      // a cancel.
      if (isLate) {
        diagnostics.emit('dictation.failed', { outcome: 'timeout', ...durationOf(dictation) })
        const message = 'Transcription took too long. Try a shorter recording.'
        throw new ProductError('runtime-unavailable', message)
      }
      if (signal.aborted) throw cancelledError()
      diagnostics.capture('dictation.failed', failure, durationOf(dictation))
      // Errors already worded for the user, such as no speech or an unreadable recording, pass
      // unchanged; others are wrapped with their cause.
      if (failure instanceof ProductError) throw failure
      const message = 'Could not transcribe the recording. Please try again.'
      throw new ProductError('runtime-unavailable', message, {}, { cause: failure })
    } finally {
      this.#end(dictation)
    }
  }

  /** Answers whether there was something to cancel. Without an id, whatever is under way. */
  cancel(id?: string) {
    // Remembered even when this id is the active one, so preparing it once more is refused one
    // time.
    if (id !== undefined) this.#remember(id)
    const dictation = this.#active
    // A foreign id leaves the active dictation alone.
    if (!dictation || (id !== undefined && id !== dictation.id)) return false
    dictation.stop.abort()
    // The programs of one that is being written down have to end first.
    if (dictation.stage !== 'transcribing') this.#end(dictation)
    diagnostics.emit('dictation.cancelled', { outcome: 'cancelled', ...durationOf(dictation) })
    return true
  }

  #remember(id: string) {
    this.#cancelled.add(id)
    // Sets keep the order of insertion, so the first is the oldest: the 101st id pushes it out.
    const [first] = this.#cancelled
    if (this.#cancelled.size > mostCancelled) this.#cancelled.delete(first!)
  }

  #end(dictation: ActiveDictation) {
    clearTimeout(dictation.timer)
    // Compared by identity, so ending an old dictation again can't drop the one that has followed
    // it.
    if (this.#active === dictation) this.#active = null
  }
}

function decodeAudio(audioBase64: string) {
  // Node skips characters that don't belong to Base64 and accepts missing padding. Encoding the
  // bytes again and comparing finds this: "YQ" decodes to one byte, which encodes to "YQ==", and
  // is refused.
  const recording = Buffer.from(audioBase64, 'base64')
  const isWhole = recording.toString('base64') === audioBase64
  if (isWhole && recording.length > 0 && recording.length <= DictationLimits.maximumBytes) {
    return recording
  }
  throw new ProductError('validation-failed', 'The recording could not be read. Try again.')
}

function durationOf({ startedAt }: ActiveDictation) {
  return { durationMs: Math.round(performance.now() - startedAt) }
}

function cancelledError() {
  return new ProductError('cancelled', 'Dictation cancelled.')
}
