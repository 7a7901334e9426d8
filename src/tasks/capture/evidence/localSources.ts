/*
 * Turns meeting notes and transcripts of recordings into capture evidence. Both sources choose
 * documents by the time of their last change, limit the text to one common length, and only then
 * look for an earlier time at which the meeting or recording took place. An item can therefore lie
 * in the range by its change and still carry an occurredAt from long before it. Both build their
 * records through localEvidence, which gives them the same shape and a stable fingerprint.
 */
import { meetingDay } from '../../../shared/memory/meetingDay.ts'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type {
  LibraryItemDetail,
  LibraryPage,
  LibraryQuery,
} from '../../../shared/records/library.ts'
import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import type { ObligationSource } from '../../../shared/records/tasks.ts'
import type { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'
import type { LocalEvidenceSource } from '../CaptureNeeds.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'

/**
 * Counted in UTF-16 code units, for one note or one transcript.
 */
const longestContent = 80_000
const itemsOfPage = 50
const segmentsOfRead = 100
const weekMs = 7 * 24 * 3_600_000

type Request = RoutineHistoryRange & { signal?: AbortSignal }

/** The notes of the user's meetings. */
export class MeetingNotesEvidenceSource implements LocalEvidenceSource {
  #memory: Pick<MemoryRepository, 'list' | 'readByBatch'>

  constructor(memory: Pick<MemoryRepository, 'list' | 'readByBatch'>) {
    this.#memory = memory
  }

  async available() {
    // Asks for any meeting at all, without regard to a range, so collect may still find nothing.
    return (await this.#memory.list('meeting')).length > 0
  }

  async collect({ signal, ...range }: Request) {
    const meetings = await this.#memory.list('meeting')
    const wanted = meetings.filter((meeting) => isWithin(timeOf(meeting), range))
    const evidence: CaptureEvidence[] = []
    for await (const documents of this.#memory.readByBatch(wanted)) {
      // An abort is noticed between batches and does not throw: the caller gets what was gathered
      // so far.
      if (signal?.aborted) break
      for (const { id, revision, title, markdown, ...document } of documents) {
        // Taken from the document as read, not from the listing. The range is not compared again.
        const changedAt = timeOf(document)
        const content = markdown.trim().slice(0, longestContent)
        if (!content || !changedAt) continue
        const occurredAt = heldAt(document, changedAt)
        const source = { sourceId: id, documentId: id, documentRevision: revision }
        evidence.push(localEvidence('meeting', { content, label: title, occurredAt, ...source }))
      }
    }
    return evidence
  }
}

type Dated = Pick<MemoryDocument, 'path' | 'frontmatter' | 'createdAt' | 'updatedAt'>

const timeOf = ({ updatedAt, createdAt }: Dated) => updatedAt ?? createdAt

/**
 * The day of the meeting, for a note that names it and has changed only much later: whoever copies old
 * notes into the memory, or corrects one, promises nothing anew.
 */
function heldAt({ path, frontmatter }: Dated, changedAt: string) {
  // Without a day, noon is not a valid time, but the check of day below keeps it from being used.
  // A meeting on the 3rd whose note changed on the 20th gets noon of the 3rd; a change on the 8th
  // is within the week and keeps its own time.
  const day = meetingDay({ path, frontmatter }, 'UTC')
  const noon = `${day}T12:00:00.000Z`
  return day && Date.parse(changedAt) - Date.parse(noon) > weekMs ? noon : changedAt
}

/** What task capture reads in the Library. */
export interface TranscriptCatalog {
  query(query: LibraryQuery): LibraryPage | Promise<LibraryPage>
  read(
    itemId: string,
    offset: number,
    limit: number,
  ): LibraryItemDetail | Promise<LibraryItemDetail>
  /** When the recording was made: an import brings in old ones, too. */
  recordedAt?(itemId: string): Promise<string>
}

/** The transcripts of recordings in the Library. */
export class LibraryTranscriptEvidenceSource implements LocalEvidenceSource {
  /**
   * Asked for anew at each use, because there may be no catalog; reads then come back empty and do
   * not fail.
   */
  #catalog: () => TranscriptCatalog | undefined

  constructor(catalog: () => TranscriptCatalog | undefined) {
    this.#catalog = catalog
  }

  async available() {
    return ((await this.#page(0))?.items.length ?? 0) > 0
  }

  async collect({ signal, ...range }: Request) {
    const evidence: CaptureEvidence[] = []
    // Goes from page to page until nextOffset is null. A missing catalog gives no page and ends
    // the loop in the same way.
    for (let offset: number | null = 0; offset !== null && !signal?.aborted; ) {
      const page: LibraryPage | undefined = await this.#page(offset)
      for (const { itemId, revision, displayName, updatedAt } of page?.items ?? []) {
        // Comes before the transcript is read, which can take many calls for one item.
        if (!isWithin(updatedAt, range)) continue
        const content = await this.#transcript(itemId)
        if (!content) continue
        const recordedAt = await this.#catalog()?.recordedAt?.(itemId)
        // Compared as text, which gives the order in time only if both are ISO strings of the same
        // form. A recording time after the last change is ignored: with 2999 against today,
        // updatedAt stays.
        const occurredAt = recordedAt && recordedAt < updatedAt ? recordedAt : updatedAt
        evidence.push(
          localEvidence('transcript', {
            content,
            label: displayName,
            occurredAt,
            sourceId: itemId,
            providerId: 'library',
            providerItemId: itemId,
            documentRevision: revision,
          }),
        )
      }
      offset = page?.nextOffset ?? null
    }
    return evidence
  }

  async #page(offset: number) {
    // Asks only for audio and video whose extraction is ready, so no item turns up before it has a
    // text to read.
    return this.#catalog()?.query({
      text: '',
      kinds: ['audio', 'video'],
      extractionStatuses: ['ready'],
      analysisStatuses: [],
      recentOnly: false,
      limit: itemsOfPage,
      offset,
    })
  }

  async #transcript(itemId: string) {
    const texts: string[] = []
    let length = 0
    // Stops as soon as enough text is there. Whole reads are added, so the length can overshoot:
    // after segments of 50,000 and 40,000 characters it stands at 90,002, and the result is cut to
    // 80,000.
    for (let offset: number | null = 0; offset !== null && length < longestContent; ) {
      const detail: LibraryItemDetail | undefined = await this.#catalog()?.read(
        itemId,
        offset,
        segmentsOfRead,
      )
      for (const { text } of detail?.segments ?? []) {
        texts.push(text)
        // The extra one is for the line break that join puts between two segments.
        length += text.length + 1
      }
      offset = detail?.nextOffset ?? null
    }
    return texts.join('\n').slice(0, longestContent).trim()
  }
}

type Described = Pick<ObligationSource, 'sourceId' | 'label' | 'occurredAt' | 'documentRevision'> &
  Partial<ObligationSource> & { content: string }

/** A document has the same id at each reading, so that saved work of it is found again. */
function localEvidence(
  kind: 'meeting' | 'transcript',
  { content, label, sourceId, documentRevision, ...source }: Described,
): CaptureEvidence {
  // The null defaults come before the spread, so a caller can fill them in; what follows the
  // spread is set here. The fingerprint rests on kind, id and revision and not on the text, so a
  // new revision gives a new one.
  return {
    content,
    evidence: {
      connectorId: null,
      providerId: null,
      providerItemId: null,
      documentId: null,
      ...source,
      kind,
      sourceId,
      documentRevision,
      quote: content.slice(0, 2000).trim(),
      label: label.trim().slice(0, 300).trim() || 'Untitled',
      fingerprint: jsonDigest([kind, sourceId, documentRevision]),
    },
  }
}

function isWithin(time: string | undefined, { from, through }: RoutineHistoryRange) {
  const at = Date.parse(time ?? '')
  // Both ends belong to the range. A missing time parses to NaN, for which both comparisons are
  // false, so such a document is left out.
  return at >= Date.parse(from) && at <= Date.parse(through)
}
