/*
 * Runs the import of chosen sources as a single background loop and hands out the evidence they
 * give. All state of a source lives in the shared selections: the loop takes what is queued there,
 * marks it as processing, lets the document or history importer do the work, and then marks it
 * ready, queued again or in need of attention. `start` completes the listing of histories and
 * queues, `resume` starts the loop, and pausing or closing makes it stop between steps. `close`
 * has to come last, as its abort can't be undone.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { LibraryImportProgress } from '../../shared/records/libraryImports.ts'
import type { SetupHistorySelection } from '../../shared/records/setupSources.ts'
import { DocumentSource } from './DocumentSource.ts'
import { HistorySource } from './HistorySource.ts'
import { SetupEvidence } from './SetupEvidence.ts'
import { SetupSelections } from './SetupSelections.ts'
import { listedSource, newSourceEntry, type SetupSourceEntry } from './SetupSourceEntry.ts'
import type { SourceNeeds } from './SourcePorts.ts'

const readingPauseMs = 1000

/** Brings in the documents, conversations and mails that the user has chosen, one source at a time. */
export class SetupSourceQueue {
  #needs: SourceNeeds
  #selections: SetupSelections
  #documents: DocumentSource
  #histories: HistorySource
  #evidence: SetupEvidence
  /**
   * Set while the loop runs, which keeps a second one from starting.
   */
  #work: Promise<void> | null = null
  /**
   * Stays true until the Library has finished reading, also across rounds of the loop that were
   * cut short.
   */
  #hasUnreadDocuments = false
  #isPaused = false
  #stop = new AbortController()

  constructor(needs: SourceNeeds) {
    this.#needs = needs
    this.#selections = new SetupSelections(needs.workspace, needs.changed)
    // A function rather than a value, so that the importers see a pause or close that comes while
    // they work.
    const isStopped = () => this.#isStopped
    this.#documents = new DocumentSource(needs, this.#selections, isStopped)
    this.#histories = new HistorySource(needs, this.#selections, isStopped)
    this.#evidence = new SetupEvidence(needs, this.#selections)
  }

  // The user's choice.

  async list() {
    return (await this.#selections.read()).filter(isWanted).map(listedSource)
  }

  addPaths(paths: string[], kind: 'documents' | 'memory') {
    return this.#documents.add(paths, kind)
  }

  addHistory(selection: SetupHistorySelection) {
    return this.#histories.add(selection)
  }

  /** Keeps a mail that the user has searched for. */
  async addMessage(id: string) {
    const mail = this.#needs.mail()
    if (!mail) throw new ProductError('runtime-unavailable', 'Email triage is not ready.')
    const { id: emailThreadId, title } = await mail.retain(id)
    // The check for a duplicate is made inside the change, which runs one at a time, so two calls
    // for the same mail can't both add it. One that was removed before is added as a new entry. It
    // is ready at once and never passes through the loop.
    await this.#selections.change((entries) =>
      entries.some((entry) => isWanted(entry) && entry.emailThreadId === emailThreadId)
        ? entries
        : [
            ...entries,
            newSourceEntry({
              kind: 'email',
              label: title,
              emailThreadId,
              status: 'ready',
              completed: 1,
              total: 1,
              phase: 'Message ready',
            }),
          ],
    )
  }

  async exclude(id: string) {
    const entry = await this.#selections.find(id)
    // Marked before the cancelling, so that an import which fails because of it is seen as removed
    // and not reported as a failure.
    await this.#selections.change((entries) =>
      entries.map((each) => (each.id === id ? { ...each, status: 'excluded' } : each)),
    )
    if (entry) await this.#documents.cancel(entry)
  }

  // Bringing it in.

  /** Those that have failed are tried again. */
  async start() {
    for (const { id, discovery, status } of await this.#selections.read()) {
      // Only histories whose listing is unfinished are left here. If one fails, its `discovery`
      // remains, so `queued` passes it over and the next `start` tries it again.
      if (!discovery || status === 'excluded') continue
      if (this.#isStopped) return
      try {
        await this.#histories.discover(id)
      } catch (failure) {
        diagnostics.capture('import.failed', failure)
        const problem = 'History discovery did not finish. Check the collection and try again.'
        await this.#selections.patch(id, () => ({ status: 'needs-attention', problem }))
      }
    }
    if (this.#isStopped) return
    await this.#selections.change((entries) => entries.map(queued))
    this.resume()
  }

  /** Takes up what was queued, also by an earlier run of the application. */
  resume() {
    if (this.#work || this.#isStopped) return
    const work = async () => {
      try {
        // The user may choose more meanwhile.
        do {
          await this.#process()
          // Waits for reading only after the imports, and comes back early when something new is
          // queued.
          await this.#awaitReading()
        } while (!this.#isStopped && (await this.#hasMore()))
      } catch (failure) {
        diagnostics.capture('import.failed', failure)
      }
    }
    this.#work = work().then(() => {
      this.#work = null
      this.#needs.changed()
    })
  }

  isRunning() {
    return this.#work !== null
  }

  async pause() {
    // The flag goes first: an import ended by the cancelling then finds itself stopped and is
    // queued again instead of failing. The loop may still be finishing when this returns.
    this.#isPaused = true
    await this.#cancelDocuments()
  }

  resumeReview() {
    this.#isPaused = false
    this.resume()
  }

  observeCorpusProgress(progress: LibraryImportProgress) {
    return this.#documents.observeProgress(progress)
  }

  /** Of the library imports that are taken up here after a quit. */
  async inspectionIds() {
    // Removed sources are included, and those without an inspection are dropped.
    return (await this.#selections.read()).flatMap(({ inspectionId }) => inspectionId ?? [])
  }

  async close() {
    // The abort also wakes the loop from its pause between checks of the Library. Saving comes
    // after the loop has ended, so that its last changes are written too.
    this.#stop.abort()
    await this.#cancelDocuments()
    await this.#work
    await this.#selections.save()
  }

  // What it has brought.

  async evidence() {
    return (await this.#evidence.page()).items.map(({ item }) => item)
  }

  async evidencePage(offset?: number, limit?: number) {
    const { items, nextOffset } = await this.#evidence.page(offset, limit)
    return { items: items.map(({ item }) => item), nextOffset }
  }

  /** As `evidence`, with the time of each. */
  async datedEvidence() {
    return (await this.#evidence.page()).items
  }

  evidenceRevision() {
    return this.#evidence.revision()
  }

  resolveEvidence(id: string) {
    return this.#evidence.resolve(id)
  }

  /** Another one whenever the user has chosen something else. */
  async fingerprint() {
    const entries = await this.#selections.read()
    // Only whether a source is excluded goes in, not its status: going from queued to ready leaves
    // the hash as it was, while removing it changes it.
    const chosen = entries.map(({ id, status, inspectionId, emailThreadId }) => [
      id,
      status === 'excluded',
      inspectionId,
      emailThreadId,
    ])
    return sha256Hex(JSON.stringify(chosen))
  }

  get #isStopped() {
    return this.#isPaused || this.#stop.signal.aborted
  }

  async #hasMore() {
    return (await this.#selections.read()).some(({ status }) => status === 'queued')
  }

  /** What documents say is only known once the Library has read them. */
  async #awaitReading() {
    if (!this.#hasUnreadDocuments) return
    while (this.#needs.isReading()) {
      // An abort rejects the wait. This is swallowed, as the next line checks for the stop anyway.
      await wait(readingPauseMs, undefined, { signal: this.#stop.signal }).catch(() => {})
      // Leaves `#hasUnreadDocuments` true, so that the wait is taken up again after the new
      // imports or the pause.
      if (this.#isStopped || (await this.#hasMore())) return
    }
    this.#hasUnreadDocuments = false
    await this.#needs.settled()
  }

  async #cancelDocuments() {
    for (const entry of await this.#selections.read())
      if (entry.status === 'processing') await this.#documents.cancel(entry)
  }

  async #process() {
    // Walks the list as it was at the start, but looks up each entry again, since it may have
    // changed or been removed during the imports before it. Sources added meanwhile wait for the
    // next round.
    for (const { id } of await this.#selections.read()) {
      if (this.#isStopped) return
      const entry = await this.#selections.find(id)
      // One left as processing by a run that ended abruptly is taken up again too.
      if (entry?.status === 'queued' || entry?.status === 'processing') await this.#import(entry)
    }
  }

  async #import(entry: SetupSourceEntry) {
    const { id, kind } = entry
    await this.#selections.patch(id, () => ({
      status: 'processing',
      phase: 'Discovering selected material',
      problem: null,
    }))
    try {
      await (kind === 'history' ? this.#histories : this.#documents).import(entry)
    } catch (failure) {
      // While stopped, a failure is taken for the effect of the stop and falls through to the
      // check below.
      if (!this.#isStopped) return this.#tellFailure(id, failure)
    }
    // What was cut off goes on after the pause, or at the next opening.
    if (this.#isStopped && !(await this.#isImported(id))) {
      await this.#selections.patch(id, () => ({ status: 'queued', phase: 'Paused' }))
      return
    }
    if (kind !== 'history') this.#hasUnreadDocuments = true
    const done = await this.#selections.patch(id, () => ({ status: 'ready', phase: 'Ready' }))
    // `patch` answers nothing for a source removed meanwhile, and then there is nothing new to
    // announce.
    if (done && !this.#isStopped) await this.#needs.settled()
  }

  async #isImported(id: string) {
    const entry = await this.#selections.find(id)
    return entry?.kind === 'history'
      ? entry.items.every(({ state }) => state === 'ready')
      : entry?.phase === 'Sources saved'
  }

  async #tellFailure(id: string, failure: unknown) {
    // The user has removed it, which ends its import.
    if ((await this.#selections.find(id))?.status === 'excluded') return
    diagnostics.capture('import.failed', failure)
    await this.#selections.patch(id, () => ({
      status: 'needs-attention',
      problem: 'This source did not finish. Retry it or remove it from setup.',
      phase: 'Needs attention',
    }))
  }
}

function isWanted({ status }: SetupSourceEntry) {
  return status !== 'excluded'
}

function queued(entry: SetupSourceEntry): SetupSourceEntry {
  const { status, discovery, items } = entry
  // Entries returned as they are let the selections see that nothing changed.
  if ((status !== 'selected' && status !== 'needs-attention') || discovery) return entry
  const isFailed = items.some(({ state }) => state === 'failed')
  return {
    ...entry,
    status: 'queued',
    problem: null,
    items: isFailed
      ? items.map((item) => (item.state === 'failed' ? { ...item, state: 'pending' } : item))
      : items,
  }
}
