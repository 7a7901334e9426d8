/*
 * Packs observations in their given order into batches limited by count and by the bytes of their
 * rendered text. What is small enough goes in whole; anything else is cut into overlapping slices,
 * each a copy of the observation that carries only its slice. Both ways end in the same add step,
 * which begins a new batch when the open one is full and refuses what can't fit even by itself.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { CaptureObservation } from '../captureRecords.ts'
import { endOfSlice } from './CooperativeSerializer.ts'

const itemsOfBatch = 16
const bytesOfBatch = 262_144
const longestText = 48_000
/**
 * A passage of up to 2000 units that a cut divides stands whole in the next slice.
 */
const overlap = 2000
const blankLineBytes = 2

interface Planning {
  /** What the model will read of them. */
  render(observations: CaptureObservation[]): string
  /** The identity of an observation, by which its excerpts are found together. */
  sourceOf?(observation: CaptureObservation): string | undefined
  /** Gets the bytes of each step. */
  progress?(bytes: number): void | Promise<void>
  stringify?(output: unknown): string | Promise<string>
}

/** Cuts evidence into what fits one request; what is too long itself, into excerpts that overlap. */
export async function planEvidenceBatches(
  observations: readonly CaptureObservation[],
  { render, sourceOf, progress = () => {}, stringify = JSON.stringify }: Planning,
) {
  const batches: CaptureObservation[][] = []
  let open: CaptureObservation[] = []
  let openBytes = 0
  const add = (
    observation: CaptureObservation,
    bytes = Buffer.byteLength(render([observation])),
  ) => {
    if (bytes > bytesOfBatch) {
      const message = 'Source metadata exceeds a bounded analysis record.'
      throw new ProductError('validation-failed', message)
    }
    const isFull = open.length === itemsOfBatch || openBytes + bytes + blankLineBytes > bytesOfBatch
    // Two observations of 131,070 bytes come to exactly 262,144 with their separators and share a
    // batch; with one byte more each, the second begins a new one.
    if (open.length > 0 && isFull) {
      batches.push(open)
      open = []
      openBytes = 0
    }
    open.push(observation)
    openBytes += bytes + blankLineBytes
    return bytes
  }

  for (const observation of observations) {
    const { segments = [], output } = observation
    const written = async () => (typeof output === 'string' ? output : await stringify(output))
    const text = segments.length > 0 ? '' : await written()
    const isShort =
      text.length <= longestText &&
      segments.length <= itemsOfBatch &&
      segments.every(({ content }) => content.length <= longestText)
    // Rendering is skipped for what is too long anyway; infinity sends it on to be cut.
    const bytes = isShort ? Buffer.byteLength(render([observation])) : Number.POSITIVE_INFINITY
    if (bytes <= bytesOfBatch) {
      add(observation, bytes)
      await progress(Buffer.byteLength(text))
      continue
    }
    const excerpts: CaptureObservation[] = []
    for (const piece of segments.length > 0 ? segments : [{ content: text }]) {
      for (const slice of slicesOf(piece.content)) {
        excerpts.push(excerptOf(observation, piece, slice))
        await progress(Buffer.byteLength(slice))
      }
    }
    // The excerpts are collected first because each one carries the total.
    const source = sourceOf?.(observation)
    for (const [index, excerpt] of excerpts.entries()) {
      const captureExcerpt = source && { source, index, total: excerpts.length }
      await progress(add(captureExcerpt ? { ...excerpt, captureExcerpt } : excerpt))
    }
  }
  // Without observations the plan is one empty batch, not an empty list.
  if (open.length > 0 || batches.length === 0) batches.push(open)
  return batches
}

type Piece = { content: string } & Partial<NonNullable<CaptureObservation['segments']>[number]>

function excerptOf(
  observation: CaptureObservation,
  piece: Piece,
  slice: string,
): CaptureObservation {
  const note =
    'Evidence excerpt; other excerpts are reviewed separately. Do not infer absent replies.'
  const { segments } = observation
  return {
    ...observation,
    output: `${note}\n${piece.context ?? ''}\n${slice}`,
    ...(segments?.length && {
      segments: [{ ...(piece as NonNullable<typeof segments>[number]), content: slice }],
    }),
  }
}

/**
 * A text of 100,000 units gives 0 to 48,000, 46,000 to 94,000 and 92,000 to 100,000. An empty text
 * gives one empty slice.
 */
function* slicesOf(text: string) {
  for (let start = 0; ; ) {
    const end = endOfSlice(text, start, longestText)
    yield text.slice(start, end)
    if (end >= text.length) return
    start = Math.max(start + 1, end - overlap)
    // The overlap may begin inside a surrogate pair; one step back takes in its first half.
    if (/[\udc00-\udfff]/.test(text[start]!)) start--
  }
}
