/*
 * Turns a recording into text with two local programs: one makes a plain WAV file, the other
 * writes what it hears as JSON. Library files and dictated bytes both go through #recognise,
 * inside a temporary folder that inFolder removes afterwards. Library work waits in one shared
 * queue, while dictation starts at once. The programs are verified anew for each recording, and a
 * timeout or an abort kills the one that is running.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { DictationLimits } from '../../shared/records/dictation.ts'
import type { ExtractedContent, LibraryItem } from '../../shared/records/library.ts'
import { makeExtractedContent } from '../extraction/makeExtractedContent.ts'
import { verifyMediaPrograms } from './mediaPrograms.ts'

interface LibraryRecording {
  item: Pick<LibraryItem, 'itemId' | 'revision'>
  path: string
  signal?: AbortSignal
}

interface Work {
  /** Where the work's files lie, which go with it. */
  folder: string
  /**
   * The library's own file, which lies outside the folder and outlives it, or a copy of the
   * dictated bytes inside it.
   */
  input: string
  signal?: AbortSignal
  conversion: { timeout: number; arguments?: string[] }
  recognition: { timeout: number; arguments?: string[] }
}

/**
 * The same as the adapterId that speechProcessor tells, so content can be traced to its processor.
 */
const method = 'packaged-whisper-base-v1'
const minute = 60_000

/** As the recogniser writes it, with times in milliseconds. */
const transcriptSchema = z.object({
  transcription: z.array(
    z.object({ text: z.string(), offsets: z.object({ from: z.number(), to: z.number() }) }),
  ),
})

/**
 * Rejects on a failed exit, a timeout or an abort, so no step works on what a failed one left. No
 * shell is involved, so paths need no quoting.
 */
const run = promisify(execFile)
/** Long recordings take the whole processor, so they wait for each other, whoever asks. */
const libraryQueue = new KeyedSerialQueue()

/** Turns speech into text on this computer, without any network. */
export class WhisperTranscriber {
  #root: string

  /** The folder with the programs and their manifest. */
  constructor(root: string) {
    this.#root = root
  }

  /**
   * A missing manifest counts as unavailable just as a wrong digest does.
   */
  async available() {
    return verifyMediaPrograms(this.#root).then(
      () => true,
      () => false,
    )
  }

  /** A recording of the library, each sentence with its time. */
  transcribe({ item, path, signal }: LibraryRecording): Promise<ExtractedContent> {
    return libraryQueue.run('', () =>
      inFolder('tav-transcription-', async (folder) => {
        // The wait in the queue can be long, and work given up meanwhile should not start.
        signal?.throwIfAborted()
        const entries = await this.#recognise({
          folder,
          input: path,
          signal,
          conversion: { timeout: 30 * minute },
          recognition: { timeout: 240 * minute },
        }).catch((cause) => {
          // A failed verification already has its own code and message, which a caller would lose
          // if it were wrapped.
          if (cause instanceof ProductError) throw cause
          const message = `Local media transcription failed: ${cause.message}`
          throw new ProductError('validation-failed', message, {}, { cause })
        })
        const segments = entries.map(({ text, offsets }) => ({
          text,
          locator: { kind: 'time-range' as const, startMs: offsets.from, endMs: offsets.to },
        }))
        return makeExtractedContent(item, { method, segments, truncated: false })
      }),
    )
  }

  /** What the user has just said. */
  async transcribeRecording(recording: Uint8Array, signal: AbortSignal) {
    // Both tests come before the folder is made, so a refused recording is never written to disk.
    signal.throwIfAborted()
    if (recording.length > DictationLimits.maximumBytes) {
      throw new ProductError('validation-failed', 'Recording is too large.')
    }
    return inFolder('tav-dictation-', async (folder) => {
      const input = join(folder, 'recording')
      await writeFile(input, recording, { mode: 0o600 })
      // The converter counts in seconds, so 300,000 milliseconds become "300", and sound after
      // that is cut off.
      const longest = String(DictationLimits.recordingMs / 1000)
      // The option -t has two meanings here: the length for the converter, the number of threads
      // for the recogniser. Two threads leave room for a library recording that may run at the
      // same time.
      const entries = await this.#recognise({
        folder,
        input,
        signal,
        conversion: { timeout: minute / 2, arguments: ['-t', longest] },
        recognition: {
          timeout: DictationLimits.transcriptionMs,
          arguments: ['-t', '2', '-l', 'auto'],
        },
      })
      // Silence gives an empty string, not an error.
      return entries.map(({ text }) => text).join(' ')
    })
  }

  async #recognise({ folder, input, signal, conversion, recognition }: Work) {
    const { converter, recogniser, model } = await verifyMediaPrograms(this.#root)
    const sound = join(folder, 'normalized.wav')
    // Has no ending, because the recogniser adds .json itself.
    const transcript = join(folder, 'transcript')
    const limits = (timeout: number) => ({
      timeout,
      signal,
      killSignal: 'SIGKILL' as const,
      // The recogniser prints all it hears, and the converter complains of each damaged moment.
      maxBuffer: Number.POSITIVE_INFINITY,
    })
    // Drops any picture and makes one channel of 16-bit sound at 16 kHz, the form Whisper works
    // on. Extra arguments stand after the input, so they apply to the output.
    await run(
      converter,
      [
        '-nostdin',
        '-hide_banner',
        '-loglevel',
        'error',
        '-i',
        input,
        ...(conversion.arguments ?? []),
        '-vn',
        '-ac',
        '1',
        '-ar',
        '16000',
        '-c:a',
        'pcm_s16le',
        sound,
      ],
      limits(conversion.timeout),
    )
    await run(
      recogniser,
      ['-m', model, '-f', sound, '-oj', '-of', transcript, '-np', ...(recognition.arguments ?? [])],
      limits(recognition.timeout),
    )
    const written = JSON.parse(await readFile(`${transcript}.json`, 'utf8'))
    // Catches an abort that came after the recogniser had ended, when there was no program left to
    // kill.
    signal?.throwIfAborted()
    return transcriptSchema
      .parse(written)
      .transcription.map((entry) => ({ ...entry, text: entry.text.trim() }))
      .filter(({ text }) => text !== '')
  }
}

/**
 * The system adds random letters to the prefix, so pieces of work running at once do not share a
 * folder.
 */
async function inFolder<T>(prefix: string, work: (folder: string) => Promise<T>) {
  const folder = await mkdtemp(join(tmpdir(), prefix))
  try {
    // Without this await the folder would be removed while the work still needs it.
    return await work(folder)
  } finally {
    // The retries help where a file is still held for a moment, as happens on Windows after a
    // program is killed.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
