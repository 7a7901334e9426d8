/*
 * Takes one spoken message from the microphone to written text. The application is told first,
 * then the microphone opens and a MediaRecorder gathers chunks; when it stops, they are joined,
 * encoded as base64 and sent over the bridge, and the answer goes to the callback. The attempt
 * under way is held in one field, and after every await the code compares its own attempt with it
 * and goes no further if they differ. Stopping keeps the audio and lets it be transcribed, while
 * cancelling or failing drops it. Phase, error and seconds sit in a zustand store that components
 * read.
 */
import { create } from 'zustand'
import type { RequestOf } from '../../../../../shared/contract/ChannelContract.ts'
import { DictationLimits } from '../../../../../shared/records/dictation.ts'
import { BridgeClient } from '../../../shell/client/BridgeClient.ts'
import { dictationErrorText } from './dictationErrorText.ts'

type DictationPhase = 'idle' | 'preparing' | 'recording' | 'transcribing'
type MediaType = RequestOf<'dictation.transcribe'>['mediaType']

interface DictationState {
  phase: DictationPhase
  error: string | null
  /** How long the user has spoken. */
  seconds: number
}

/**
 * Grows as the start proceeds: a field is missing until its step is reached, so the clean-up has
 * to cope with any of them being undefined.
 */
interface Attempt {
  id: string
  stream?: MediaStream
  recorder?: MediaRecorder
  tick?: ReturnType<typeof setInterval>
  limit?: ReturnType<typeof setTimeout>
}

/**
 * In order of preference, for the first supported one is taken.
 */
const formats: MediaType[] = [
  'audio/webm;codecs=opus',
  'audio/webm',
  'audio/ogg;codecs=opus',
  'audio/mp4',
]
/**
 * 64,000 bits are 8,000 bytes a second, so a minute of speech takes about 480,000 bytes.
 */
const bitsPerSecond = 64_000
const noRecorder = 'Microphone recording is unavailable on this device.'

/** Records what the user says and has it written down, one recording at a time. */
export class Dictation {
  readonly use = create<DictationState>()(() => ({ phase: 'idle', error: null, seconds: 0 }))
  readonly #onText: (text: string) => void
  /**
   * Set from the start until the text arrives, or until the attempt is cancelled or fails. While
   * it is set, another start does nothing.
   */
  #current: Attempt | null = null

  constructor(onText: (text: string) => void) {
    this.#onText = onText
  }

  async start() {
    if (this.#current) return
    const attempt: Attempt = { id: crypto.randomUUID() }
    this.#current = attempt
    this.use.setState({ phase: 'preparing', error: null, seconds: 0 })
    try {
      // Without MediaRecorder no format is found, and the attempt fails before the application or
      // the microphone is asked.
      const format = formats.find((type) => window.MediaRecorder?.isTypeSupported(type))
      if (!navigator.mediaDevices?.getUserMedia || !format) throw new Error(noRecorder)
      await BridgeClient.prepareDictation(attempt.id)
      // It was cancelled before the application knew of it.
      if (this.#current !== attempt) return forget(attempt)
      attempt.stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: false })
      // The stream came after the cancelling, which had nothing to release yet, so the microphone
      // must be given back here.
      if (this.#current !== attempt) return releaseDictationResources(attempt)
      this.#record(attempt, attempt.stream, format)
    } catch (error) {
      this.#fail(attempt, error)
    }
  }

  /** The user has said everything. */
  readonly stop = () => {
    // An arrow function, because the time limit calls it without its object. Stopping only ends
    // the recorder; its stop event then leads on to the transcription.
    const attempt = this.#current
    if (attempt?.recorder?.state !== 'recording') return
    this.use.setState({ phase: 'transcribing' })
    releaseDictationResources(attempt)
  }

  cancel() {
    const attempt = this.#current
    if (!attempt) return
    // Cleared first, so that the recorder's last events and any pending answer find the attempt
    // outdated and are dropped.
    this.#current = null
    releaseDictationResources(attempt)
    forget(attempt)
    this.use.setState({ phase: 'idle' })
  }

  clearError() {
    this.use.setState({ error: null })
  }

  #record(attempt: Attempt, stream: MediaStream, format: MediaType) {
    const recorder = new MediaRecorder(stream, {
      mimeType: format,
      audioBitsPerSecond: bitsPerSecond,
    })
    attempt.recorder = recorder
    const chunks: Blob[] = []
    let size = 0
    recorder.ondataavailable = ({ data }) => {
      size += data.size
      // Counted as the chunks arrive, so a recording that grows too large ends at once and not
      // after the user has finished.
      if (size <= DictationLimits.maximumBytes) chunks.push(data)
      else this.#fail(attempt, new Error('Recording is too large. Try a shorter message.'))
    }
    recorder.onerror = () =>
      this.#fail(attempt, new Error('The microphone stopped recording. Please try again.'))
    recorder.onstop = () => this.#transcribe(attempt, new Blob(chunks, { type: format }), format)
    for (const track of stream.getAudioTracks())
      track.onended = () =>
        this.#fail(attempt, new Error('The microphone was disconnected. Please try again.'))

    // Delivers a chunk each second; without the interval the size would be known only at the end.
    recorder.start(1000)
    const start = performance.now()
    attempt.tick = setInterval(() => {
      // Measured from the clock and not by counting ticks, which can come late: 61,400 ms give 61.
      this.use.setState({ seconds: Math.floor((performance.now() - start) / 1000) })
    }, 1000)
    attempt.limit = setTimeout(this.stop, DictationLimits.recordingMs)
    this.use.setState({ phase: 'recording' })
  }

  async #transcribe(attempt: Attempt, recording: Blob, mediaType: MediaType) {
    if (this.#current !== attempt) return
    // The recorder may also have stopped by itself, with the timers and tracks still alive. After
    // a normal stop this repeats harmlessly.
    releaseDictationResources(attempt)
    this.use.setState({ phase: 'transcribing' })
    try {
      if (recording.size === 0) throw new Error('No audio was recorded. Please try again.')
      const audioBase64 = await readBlobAsBase64(recording)
      if (this.#current !== attempt) return
      const { id } = attempt
      const { text } = await BridgeClient.transcribeDictation({ id, audioBase64, mediaType })
      if (this.#current !== attempt) return
      this.#current = null
      this.use.setState({ phase: 'idle' })
      this.#onText(text)
    } catch (error) {
      this.#fail(attempt, error)
    }
  }

  #fail(attempt: Attempt, error: unknown) {
    if (this.#current !== attempt) return
    // Cancelling leaves the error alone, so the text set afterwards stays beside the idle phase.
    this.cancel()
    this.use.setState({ error: dictationErrorText(error) })
  }
}

function forget({ id }: Attempt) {
  // The application gives up by itself after a while.
  BridgeClient.cancelDictation(id).catch(() => {})
}

/** Gives the microphone back. The recorder then delivers what it still holds. */
function releaseDictationResources({ stream, recorder, tick, limit }: Attempt) {
  clearTimeout(limit)
  clearInterval(tick)
  if (recorder?.state === 'recording') recorder.stop()
  for (const track of stream?.getTracks() ?? []) {
    // An ending track is expected from here on and must not be reported as a disconnected
    // microphone.
    track.onended = null
    track.stop()
  }
}

function readBlobAsBase64(blob: Blob) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    // A data URL has its header before the comma and the base64 text after it; the bridge gets
    // only the latter.
    reader.onload = () => resolve(String(reader.result).split(',')[1]!)
    reader.onerror = () => reject(new Error('The recording could not be read. Please try again.'))
    reader.readAsDataURL(blob)
  })
}
