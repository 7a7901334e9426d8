/*
 * Holds processors in four lists and picks one by what it offers and supports and, outside the
 * text list, by whether it can work now. The first that fits wins, so the order of the lists sets
 * the priority. The choosers give null when nothing fits, and the caller then runs what it was
 * given. No answer about availability is kept, so a later choice asks again.
 */
import type {
  DocumentAnalysis,
  ExtractedContent,
  LibraryContentKind,
  LibraryItem,
  ProcessorCapability,
} from '../../shared/records/library.ts'

export interface ProcessorDescriptor {
  adapterId: string
  /**
   * A processor whose list lacks the wanted capability is passed over, even if its supports would
   * say yes.
   */
  capabilities: ProcessorCapability[]
  /** A star stands for any type. */
  mediaTypes: string[]
  /** As it is told; each processor keeps to its own limits. */
  maximumBytes: number | null
}

export interface ProcessingInput {
  item: LibraryItem
  path: string
  signal?: AbortSignal
}

interface Processor {
  capability: ProcessorDescriptor
  /**
   * A rejection is not caught in the registry and fails the whole discovery or choice, so "not
   * now" has to be told as false.
   */
  available(): Promise<boolean>
}

/**
 * Takes over only the descriptor, so a text processor has no available method and counts as ready
 * at all times.
 */
export interface DocumentTextProcessor extends Pick<Processor, 'capability'> {
  supports(mediaType: string, contentKind: LibraryContentKind): boolean
  extract(input: ProcessingInput): Promise<ExtractedContent>
}

export interface VisualProcessor extends Processor {
  supports(mediaType: string): boolean
  analyze(input: ProcessingInput): Promise<ExtractedContent>
}

export interface TranscriptionProcessor extends Processor {
  supports(mediaType: string): boolean
  transcribe(input: ProcessingInput): Promise<ExtractedContent>
}

export interface SemanticProcessor extends Processor {
  /**
   * Works on content that was already extracted, so it needs neither a path nor a test of the
   * media type.
   */
  analyze(
    item: LibraryItem,
    content: ExtractedContent,
    signal?: AbortSignal,
  ): Promise<DocumentAnalysis>
}

interface Processors {
  documentText: DocumentTextProcessor[]
  visual: VisualProcessor[]
  transcription: TranscriptionProcessor[]
  semantic: SemanticProcessor[]
}

/** Knows what can read and analyse documents, and picks one for each. */
export class LibraryProcessorRegistry {
  #processors: Processors

  constructor(processors: Processors) {
    this.#processors = processors
  }

  /** All there are, with whether they can work now. */
  async discover() {
    const { documentText, visual, transcription, semantic } = this.#processors
    // All are asked at once, so the wait is as long as the slowest answer. Promise.all keeps their
    // order whichever answers first.
    const asked = [...visual, ...transcription, ...semantic].map(async (processor) => ({
      ...processor.capability,
      available: await processor.available(),
    }))
    return [
      ...documentText.map(({ capability }) => ({ ...capability, available: true })),
      ...(await Promise.all(asked)),
    ]
  }

  /**
   * Needs no await, as text processors are not asked whether they can work.
   */
  deterministic(mediaType: string, contentKind: LibraryContentKind) {
    const { documentText } = this.#processors
    return (
      documentText.find(
        (processor) =>
          offers(processor, 'document.text') && processor.supports(mediaType, contentKind),
      ) ?? null
    )
  }

  visual(mediaType: string) {
    const { visual } = this.#processors
    return firstAvailable(visual, 'document.vision', (one) => one.supports(mediaType))
  }

  transcription(mediaType: string) {
    const { transcription } = this.#processors
    return firstAvailable(transcription, 'media.transcribe', (one) => one.supports(mediaType))
  }

  semantic() {
    return firstAvailable(this.#processors.semantic, 'semantic.analyze')
  }
}

/**
 * Asks one after another and stops at the first that fits: if the first is unavailable and the
 * second is ready, a third is never asked. The quick tests stand before available, which may have
 * to hash whole files.
 */
async function firstAvailable<One extends Processor>(
  processors: One[],
  capability: ProcessorCapability,
  isFit: (processor: One) => boolean = () => true,
) {
  for (const processor of processors)
    if (offers(processor, capability) && isFit(processor) && (await processor.available()))
      return processor
  return null
}

function offers({ capability }: Pick<Processor, 'capability'>, wanted: ProcessorCapability) {
  return capability.capabilities.includes(wanted)
}
