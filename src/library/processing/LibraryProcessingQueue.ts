import { stat } from 'node:fs/promises'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { WorkspacePathGuard } from '../../shared/node/storage/WorkspacePathGuard.ts'
import type {
  DocumentAnalysis,
  ExtractedContent,
  LibraryItem,
  PromotionOutcome,
} from '../../shared/records/library.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { LibraryCatalog, LibraryStatuses } from '../catalog/LibraryCatalog.ts'
import type { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import type { SourceFindings } from '../catalog/renderSourceNote.ts'
import { AiRest } from './AiRest.ts'
import type { LibraryEvidencePromoter } from './LibraryEvidencePromoter.ts'
import type { LibraryProcessorRegistry, ProcessingInput } from './LibraryProcessorRegistry.ts'

interface Lease {
  release(): void
}

interface LeaseOptions {
  /** The user needs the place: the work must end at once. */
  onWanted(): void
  /** Waits for a place until this is aborted. Without it, the answer is null when there is none. */
  signal?: AbortSignal
}

interface Needs {
  /** The library folder. */
  folder: string
  catalog: LibraryCatalog
  notes: LibrarySourceNotes
  registry: LibraryProcessorRegistry
  promoter: LibraryEvidencePromoter
  onStatus?(item: LibraryItem): void
  acquireProviderLease?(options: LeaseOptions): Promise<Lease | null>
  /** Lets a document keep the AI with which it was begun. */
  runtimeScope?: {
    capture(itemId: string): Promise<RunProfile>
    forget(itemId: string): Promise<unknown>
    run<T>(profile: RunProfile, work: () => T): T
  }
}

interface Begun {
  /** The AI that it began with. */
  profile: Promise<RunProfile> | undefined
  account: number
}

const noProcessor = 'No connected processor currently supports this file revision.'
const mostRunning = 2
/** Timers can't wait longer than 24 days. */
const longestTimerMs = 24 * 3_600_000

/** Reads and analyses documents in the background, two at a time. */
export class LibraryProcessingQueue {
  #needs: Needs
  #guard: WorkspacePathGuard
  #pending: string[] = []
  /** Pending or running. */
  #queued = new Map<string, Begun>()
  /** Counts the changes of account. */
  #account = 0
  #running = new Map<string, Promise<void>>()
  #isPaused = false
  #stop = new AbortController()
  /** Wait for a place or for the end of a rest: the AI itself is there. */
  #parked = new Set<string>()
  #rest = new AiRest()
  #restTimer: NodeJS.Timeout | undefined
  #isAwaitingPlace = false

  constructor(needs: Needs) {
    this.#needs = needs
    this.#guard = new WorkspacePathGuard(needs.folder)
  }

  enqueue(itemId: string) {
    if (this.#isStopped || this.#queued.has(itemId)) return
    const profile = this.#needs.runtimeScope?.capture(itemId)
    // Whoever processes the document learns of it.
    profile?.catch(() => {})
    this.#parked.delete(itemId)
    this.#queued.set(itemId, { profile, account: this.#account })
    this.#pending.push(itemId)
    this.#drain()
  }

  /** Whatever runs is finished. */
  pause() {
    this.#isPaused = true
  }

  resume() {
    if (this.#isStopped) return
    this.#isPaused = false
    this.#drain()
  }

  /** What was under way is begun again when the workspace opens next. */
  async stop() {
    this.#isPaused = true
    this.#pending = []
    this.#queued.clear()
    clearTimeout(this.#restTimer)
    this.#stop.abort(new ProductError('cancelled', 'Library processing was stopped.'))
    await Promise.all(this.#running.values())
  }

  isRunning() {
    return this.#running.size > 0
  }

  /** Reads a document again, with what the user has chosen by now. */
  async retry(itemId: string) {
    const { catalog, runtimeScope } = this.#needs
    const item = catalog.get(itemId)
    if (!item) throw new ProductError('not-found', 'Library item not found.')
    await runtimeScope?.forget(itemId)
    this.#rest.end()
    if (!this.#queued.has(itemId))
      this.#setStatuses(item, { extractionStatus: 'queued', analysisStatus: 'queued' })
    this.enqueue(itemId)
  }

  /**
   * Goes on with all that was begun or had to wait, as far as it can go further than before. With a
   * new account, nothing is kept to the one that it began with.
   */
  async takeUpUnfinished({ isNewAccount = false } = {}) {
    if (isNewAccount) {
      await this.#forgetProfiles()
      this.#account += 1
      this.#rest.end()
    }
    this.#rest.endUnlessNamed()
    const { catalog, registry } = this.#needs
    const processors = {
      seen: (mediaType: string) => registry.visual(mediaType),
      heard: (mediaType: string) => registry.transcription(mediaType),
      analysed: () => registry.semantic(),
    }
    const answers = new Map<string, boolean>()
    for (const { itemId, mediaType, awaits } of catalog.unfinished()) {
      const question = `${awaits} ${mediaType}`
      if (awaits && !answers.has(question))
        answers.set(question, (await processors[awaits](mediaType)) !== null)
      if (this.#isStopped) return
      if (answers.get(question) !== false) this.enqueue(itemId)
    }
  }

  async #forgetProfiles() {
    const { catalog, runtimeScope } = this.#needs
    const pending = this.#pending.splice(0)
    for (const itemId of pending) this.#queued.delete(itemId)
    const unfinished = catalog.unfinished().map(({ itemId }) => itemId)
    for (const itemId of new Set([...pending, ...unfinished])) await runtimeScope?.forget(itemId)
    for (const itemId of pending) this.enqueue(itemId)
  }

  get #isStopped() {
    return this.#stop.signal.aborted
  }

  #drain() {
    while (!this.#isPaused && this.#running.size < mostRunning) {
      const itemId = this.#pending.shift()
      if (itemId === undefined) return
      this.#running.set(itemId, this.#run(itemId))
    }
  }

  async #run(itemId: string) {
    const { catalog } = this.#needs
    const revision = catalog.get(itemId)?.revision
    try {
      await this.#processBound(itemId, this.#queued.get(itemId)?.profile)
    } catch (failure) {
      if (!this.#isStopped) diagnostics.capture('import.failed', failure)
    }
    this.#running.delete(itemId)
    if (this.#isStopped) return
    const hasOldAccount = this.#hasOldAccount(itemId)
    this.#queued.delete(itemId)
    const present = catalog.get(itemId)
    const isChanged = present?.revision !== revision
    const isWaiting = present?.analysisStatus === 'awaiting-capability'
    // What it waits for may have come already.
    const canGoOn = hasOldAccount || (this.#parked.has(itemId) && !this.#mustWait)
    if (present && (isChanged || (isWaiting && canGoOn))) this.enqueue(itemId)
    this.#drain()
  }

  async #processBound(itemId: string, profile?: Promise<RunProfile>) {
    const { catalog, runtimeScope } = this.#needs
    if (!runtimeScope || !profile) return this.#process(itemId)
    let chosen: RunProfile
    try {
      chosen = await profile
    } catch {
      const item = this.#isStopped ? null : catalog.get(itemId)
      if (!item) return
      this.#setStatuses(item, { analysisStatus: 'awaiting-capability' })
      catalog.recordProcessingException(item, 'provider-unavailable', noProcessor)
      return
    }
    if (!this.#isStopped) await runtimeScope.run(chosen, () => this.#process(itemId))
  }

  async #process(itemId: string): Promise<void> {
    const { catalog, notes } = this.#needs
    const item = catalog.get(itemId)
    if (!item || item.missingAt) return
    const { contentKind, extractionStatus, analysisStatus, relativePath } = item
    if (
      contentKind === 'opaque' &&
      extractionStatus === 'metadata-only' &&
      analysisStatus === 'ready'
    )
      return notes.updateGenerated(item)
    // There may be thousands more.
    if (this.#mustWait && analysisStatus === 'awaiting-capability') {
      this.#parked.add(itemId)
      return
    }
    const path = await this.#guard.resolve(relativePath, { allowForeignNames: true })
    const isThere = () =>
      stat(path).then(
        (status) => status.isFile(),
        () => false,
      )
    // Away with its drive or folder, it isn't to blame, and comes back as it was.
    if (!(await isThere())) return
    const input = { item, path, signal: AbortSignal.any([this.#stop.signal]) }
    let content: ExtractedContent | null = null
    try {
      content = await this.#extract(input)
      if (!content) return
      await this.#analyse(item, content)
    } catch (failure) {
      if (this.#isStopped || failure instanceof Outdated) return
      if (failure instanceof Parked) return await this.#park(item, content)
      // Somebody has renamed it meanwhile, or its folder.
      if (!(await isThere())) return await this.#process(itemId)
      await this.#fail(item, content, failure)
      throw failure
    }
  }

  /** What the document says; nothing when no processor is meant for it. */
  async #extract(input: Required<ProcessingInput>) {
    const { catalog, registry } = this.#needs
    const { item } = input
    const isRead = item.extractionStatus === 'ready'
    const known = isRead && (await catalog.extractedContent(item.itemId).catch(() => null))
    if (known && known.revision === item.revision) return known
    this.#setStatuses(item, { extractionStatus: 'extracting' })
    const { mediaType, contentKind } = item
    const reader = registry.deterministic(mediaType, contentKind)
    let content = reader ? await whileWanted(reader.extract(input), input.signal) : null
    // A document without text may be one of pictures.
    if (!content?.segments.length && (!content || contentKind === 'document')) {
      if (['audio', 'video'].includes(contentKind)) {
        const transcriber = await registry.transcription(mediaType)
        if (!transcriber) throw new Parked()
        content = await transcriber.transcribe(input)
      } else if (['image', 'document'].includes(contentKind)) {
        const viewer = await registry.visual(mediaType)
        if (!viewer) throw new Parked()
        content = await this.#withAi(item, (signal) => viewer.analyze({ ...input, signal }))
      }
    }
    this.#assertCurrent(item)
    if (!content) {
      await this.#finish(item, { extractionStatus: 'metadata-only', analysisStatus: 'ready' })
      return null
    }
    await catalog.saveExtractedContent(content)
    this.#announce(this.#assertCurrent(item))
    return content
  }

  async #analyse(item: LibraryItem, content: ExtractedContent) {
    const { registry, promoter } = this.#needs
    if (this.#isAnalysed(item)) return this.#finish(item, {}, { extraction: content })
    const analyser = await registry.semantic()
    if (!analyser) throw new Parked()
    let analysis: DocumentAnalysis | undefined
    let promotions: PromotionOutcome[] | undefined
    if (content.segments.length) {
      analysis = await this.#withAi(item, (signal) => {
        this.#setStatuses(item, { analysisStatus: 'analyzing' })
        return analyser.analyze(item, content, signal)
      })
      this.#assertCurrent(item)
      promotions = await promoter.evaluate(item, content, analysis.proposals)
    }
    const needsReview = promotions?.some(({ status }) => status === 'needs-review')
    const analysisStatus = needsReview || this.#hasQuestion(item) ? 'needs-review' : 'ready'
    await this.#finish(item, { analysisStatus }, { extraction: content, analysis, promotions })
  }

  /** By an earlier catalog, which is lost. */
  #isAnalysed(item: LibraryItem) {
    const { analysisStatus } = this.#assertCurrent(item)
    return (
      analysisStatus === 'ready' || (analysisStatus === 'needs-review' && !this.#hasQuestion(item))
    )
  }

  #hasQuestion({ itemId }: LibraryItem) {
    const exceptions = this.#needs.catalog.processingExceptions(itemId)
    return exceptions.some(({ kind }) => kind === 'reconciliation-required')
  }

  /** The note comes first: nothing else keeps what the analysis found. */
  async #finish(item: LibraryItem, statuses: LibraryStatuses, findings?: SourceFindings) {
    const { catalog, notes, runtimeScope } = this.#needs
    await notes.updateGenerated({ ...this.#assertCurrent(item), ...statuses }, findings)
    this.#setStatuses(item, statuses)
    catalog.resolveProcessingExceptions(item.itemId, item.revision)
    // Edited years later, it is for the AI that the user has then.
    await runtimeScope?.forget(item.itemId)
  }

  /** Does AI work in a place of its own. Parks the document when there is none, or no answer. */
  async #withAi<T>({ itemId }: LibraryItem, work: (signal: AbortSignal) => Promise<T>) {
    const { acquireProviderLease, runtimeScope } = this.#needs
    const wanted = new AbortController()
    const onWanted = () => wanted.abort()
    let lease: Lease | null | undefined
    try {
      if (!this.#mustWait) {
        lease = await acquireProviderLease?.({ onWanted })
        if (lease !== null) {
          const answer = await work(AbortSignal.any([wanted.signal, this.#stop.signal]))
          this.#rest.answered(itemId)
          return answer
        }
        this.#awaitPlace()
      }
    } catch (failure) {
      if (this.#isStopped) throw failure
      if (wanted.signal.aborted) this.#awaitPlace()
      else if (this.#hasOldAccount(itemId)) await runtimeScope?.forget(itemId)
      else if (!this.#rest.begin(itemId, failure)) throw failure
    } finally {
      lease?.release()
    }
    this.#parked.add(itemId)
    if (this.#rest.until) this.#awaitEndOfRest()
    throw new Parked()
  }

  /** Leaves the document for later, with what is known of it. */
  async #park(item: LibraryItem, extraction: ExtractedContent | null) {
    const { catalog, notes } = this.#needs
    const waiting = 'awaiting-capability'
    // What went wrong with its text before no longer holds.
    if (extraction) catalog.resolveProcessingExceptions(item.itemId, item.revision)
    const parked = this.#setStatuses(item, {
      analysisStatus: waiting,
      ...(!extraction && { extractionStatus: waiting }),
    })
    catalog.recordProcessingException(item, 'provider-unavailable', noProcessor)
    await notes.updateGenerated(parked, { extraction })
  }

  async #fail(item: LibraryItem, extraction: ExtractedContent | null, failure: unknown) {
    const { catalog, notes } = this.#needs
    const message = failure instanceof Error ? failure.message.trim() : ''
    const detail = message || 'Library extraction failed without a structured error.'
    const isEncrypted = /encrypt|password/i.test(message)
    const failed = catalog.setStatuses(item.itemId, item.revision, {
      analysisStatus: 'failed',
      ...(!extraction && { extractionStatus: 'failed' }),
    })
    if (!failed) return
    this.#announce(failed)
    const kind = isEncrypted ? 'encrypted-document' : 'extraction-failed'
    catalog.recordProcessingException(item, kind, detail)
    await notes.updateGenerated(failed, { extraction })
  }

  #setStatuses(item: LibraryItem, statuses: LibraryStatuses) {
    this.#stop.signal.throwIfAborted()
    const changed = this.#needs.catalog.setStatuses(item.itemId, item.revision, statuses)
    if (!changed) throw new Outdated()
    this.#announce(changed)
    return changed
  }

  /** The item as it is now, unless it has gone or says something else. */
  #assertCurrent({ itemId, revision }: LibraryItem) {
    this.#stop.signal.throwIfAborted()
    const present = this.#needs.catalog.get(itemId)
    if (present?.revision !== revision) throw new Outdated()
    return present
  }

  #announce(item: LibraryItem) {
    this.#needs.onStatus?.(item)
  }

  /** The user has changed the account since this document was begun. */
  #hasOldAccount(itemId: string) {
    return this.#queued.get(itemId)?.account !== this.#account
  }

  get #mustWait() {
    return this.#isAwaitingPlace || this.#rest.until !== null
  }

  /** Conversations have all places now. Takes up what is parked once there is one. */
  #awaitPlace() {
    if (this.#isAwaitingPlace) return
    this.#isAwaitingPlace = true
    const { signal } = this.#stop
    this.#needs
      .acquireProviderLease?.({ signal, onWanted: () => {} })
      .then((lease) => lease?.release())
      .catch((failure) => diagnostics.capture('import.failed', failure))
      .finally(() => {
        this.#isAwaitingPlace = false
        this.#takeUpParked()
      })
  }

  #awaitEndOfRest() {
    clearTimeout(this.#restTimer)
    const ms = (this.#rest.until ?? 0) - Date.now()
    this.#restTimer = setTimeout(
      () => (this.#rest.until ? this.#awaitEndOfRest() : this.#takeUpParked()),
      Math.min(Math.max(ms, 0), longestTimerMs),
    )
    this.#restTimer.unref()
  }

  #takeUpParked() {
    if (this.#isStopped || this.#mustWait) return
    for (const itemId of [...this.#parked]) this.enqueue(itemId)
  }
}

/** The document waits for an AI, or for a place there. */
class Parked extends Error {}

/** The document has gone or says something else by now. */
class Outdated extends Error {}
