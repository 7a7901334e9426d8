import type { ConnectorRead, ReadWatcher } from '../../runtime/policy/connectorPorts.ts'
import { compareTexts } from '../../shared/compareTexts.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import type {
  BriefingCoverage,
  BriefingEvidence,
  BriefingProfile,
  BriefingSource,
} from '../../shared/records/briefing.ts'
import type { TodayObligations, WeekObligations } from '../../shared/records/tasks.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ResearchCache } from '../storage/ResearchCache.ts'
import { attendeeKeys, researchCacheKey } from './attendees.ts'
import { isIntact, makeBriefingEvidence, uniqueEvidence } from './briefingEvidence.ts'
import { evidenceText } from './evidenceText.ts'
import { findExcerpt } from './findExcerpt.ts'
import { documentsToCite, memoryEvidence, taskEvidence } from './localEvidence.ts'
import { type MeetingSearch, meetingsInReads } from './meetingsInReads.ts'
import { ObservedReads, observationOf, type ReadChoice } from './ObservedReads.ts'
import { PageCache } from './PageCache.ts'
import { pageTexts } from './pageTexts.ts'
import type { ReadPage } from './readPublicPage.ts'

interface Needs {
  memory: Pick<MemoryRepository, 'list' | 'readWhole'>
  /** Nothing while there are no tasks. */
  tasks(): TaskLists | undefined
  research: ResearchCache
  readPage: ReadPage
  clock: Pick<SystemClock, 'now'>
}

interface TaskLists {
  today(options: { includeReviewCount: boolean }): Promise<TodayObligations>
  week(): Promise<WeekObligations>
}

interface EvidenceRequest {
  localDate: string
  timezone: string
  profile: BriefingProfile
  accountScope: BriefingCoverage['accountScope']
}

/** What is known of a date before any AI looks at it. */
export interface BriefingEvidenceBundle extends EvidenceRequest {
  coverage: BriefingCoverage
  evidence: BriefingEvidence[]
  /** The same as text for a prompt. */
  context: string
}

const dayMs = 86_400_000
const cacheMs = 14 * dayMs
const mostResearch = 200
const mostRemembered = 100
const mostItems = 500
const longestContext = 48_000
const cached = 'briefing-cache:'

/**
 * Gathers what a briefing may cite, and proves what a model cites: a source counts only when its
 * excerpt stands in a text that Tavrin itself has got.
 */
export class BriefingEvidenceCollector implements ReadWatcher {
  #needs: Needs
  /** Excerpts that Tavrin has made itself, by their fingerprints. */
  #exact = new Map<string, string>()
  #reads: ObservedReads

  constructor(needs: Needs) {
    this.#needs = needs
    this.#reads = new ObservedReads(needs.clock)
  }

  async collect(request: EvidenceRequest, signal: AbortSignal): Promise<BriefingEvidenceBundle> {
    signal.throwIfAborted()
    this.#exact.clear()
    const { memory, research, clock } = this.#needs
    const now = clock.now()
    const documents = await memory.readWhole(documentsToCite(await memory.list()))
    const entries = await research.listFresh(now)
    const tasks = await this.#tasksForDate(request.localDate)
    signal.throwIfAborted()
    const found = [
      ...documents
        .toSorted((one, other) => compareTexts(other.updatedAt ?? '', one.updatedAt ?? ''))
        .map((document) => memoryEvidence(document, now.toISOString())),
      ...entries.flatMap(({ evidence }) => evidence).slice(0, mostResearch),
      ...taskEvidence(tasks),
    ]
    // A single odd document must not cost the briefing.
    const evidence = uniqueEvidence(found.filter((item) => item !== undefined)).slice(0, mostItems)
    for (const { fingerprint, excerpt } of evidence) this.#exact.set(fingerprint, excerpt)
    return {
      ...request,
      evidence,
      context: evidenceText(evidence, longestContext),
      coverage: {
        accountScope: request.accountScope,
        sourceKinds: [...new Set(evidence.map(({ kind }) => kind))],
        missingSources: [],
        publicResearchAttempted: false,
        publicResearchAvailable: false,
      },
    }
  }

  readSucceeded(read: ConnectorRead, output: unknown) {
    this.#reads.observe(read, output)
  }

  /** What the connectors have told a run, with the meetings for which it is searched. */
  connectorObservation(runId: string, search: MeetingSearch & ReadChoice = {}) {
    const reads = this.#reads.ofRun(runId, search.fallback)
    const found = meetingsInReads(reads, search)
    for (const { reference } of found.calendarEvidence) {
      this.#exact.set(reference.fingerprint, reference.excerpt)
    }
    return { ...observationOf(reads, search.budget), ...found }
  }

  /** Lets a later turn cite what an earlier one has read. */
  restoreCheckpointSources(sources: readonly BriefingSource[]) {
    this.#reads.restore(sources)
  }

  /** Keeps public facts about people for the next meeting with them. */
  async rememberResearch(
    attendees: readonly string[],
    evidence: readonly BriefingEvidence[],
    guard?: WriteCheck,
  ) {
    const keys = attendeeKeys(attendees)
    const items = evidence
      // What comes from there already would otherwise never grow old.
      .filter((item) => item.kind === 'public' && !item.opaqueReference.startsWith(cached))
      .slice(0, mostRemembered)
    if (!keys.length || !items.length) return
    const cacheKey = researchCacheKey(keys)
    const now = this.#needs.clock.now().getTime()
    await this.#needs.research.write(
      {
        schemaVersion: 1,
        cacheKey,
        attendeeKeys: keys,
        refreshedAt: new Date(now).toISOString(),
        expiresAt: new Date(now + cacheMs).toISOString(),
        evidence: items.map((item, index) =>
          makeBriefingEvidence({
            ...item,
            evidenceId: `public-${cacheKey.slice(0, 16)}-${index + 1}`,
            label: cutText(`${item.label} · ${keys.join(', ')}`, 240),
            opaqueReference: `${cached}${cacheKey}:${item.fingerprint}`,
          }),
        ),
      },
      guard,
    )
  }

  /** The checks of one pass share the web pages at which they look. */
  verificationSession(signal: AbortSignal) {
    const pages = new PageCache(this.#needs.readPage, signal)
    return {
      resolve: (item: BriefingEvidence) => this.resolve(item, (url) => pages.read(url)),
    }
  }

  /** The item in the very words of its source; null when nothing proves it. */
  async resolve(item: BriefingEvidence, readPage: ReadPage = this.#needs.readPage) {
    if (!isIntact(item)) return null
    if (this.#exact.get(item.fingerprint) === item.excerpt) return item
    const found = this.#reads.find(item)
    if (found) return makeBriefingEvidence({ ...item, ...found })
    return item.kind === 'public' && item.url ? resolvePublicReference(item, readPage) : null
  }

  async #tasksForDate(localDate: string) {
    const tasks = this.#needs.tasks()
    if (!tasks) return []
    const today = await tasks.today({ includeReviewCount: false })
    if (today.localDate === localDate) return today.open
    const { open } = await tasks.week()
    return open.filter(
      ({ scheduledFor, due }) => scheduledFor === localDate || (due && due.date <= localDate),
    )
  }
}

async function resolvePublicReference(item: BriefingEvidence, readPage: ReadPage) {
  const page = await readPage(item.url!)
  const excerpt = page && findExcerpt([page, ...pageTexts(page)], item.excerpt)
  return excerpt ? makeBriefingEvidence({ ...item, excerpt }) : null
}
