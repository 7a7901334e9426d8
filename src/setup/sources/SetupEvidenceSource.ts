/*
 * Joins two streams of evidence, triaged mail within a range of time and the first page of the
 * chosen sources, into one list of capture records. `collect` reads both side by side and goes on
 * with one when the other fails, remembering that in a flag. `revision` reads the flag and answers
 * null after such a collection, until a later one succeeds in both.
 */
import type { TaskEmailEvidence } from '../../mail/triage/evidence/TaskEmailEvidence.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { CaptureEvidence } from '../../shared/records/captureEvidence.ts'
import type { RoutineHistoryRange } from '../../shared/records/routineProgress.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import { PrioritiesSourceError } from '../../shared/records/workingPicture.ts'
import type { SetupEvidence } from '../../tasks/capture/CaptureNeeds.ts'
import type { DatedEvidence } from './SetupEvidence.ts'
import type { SetupSourceQueue } from './SetupSourceQueue.ts'
import type { SourceNeeds } from './SourcePorts.ts'

type Request = RoutineHistoryRange & { signal?: AbortSignal }

interface Needs {
  mail: SourceNeeds['mail']
  sources: Pick<SetupSourceQueue, 'datedEvidence' | 'evidenceRevision'>
}

/** What the set-up has gathered, for finding tasks in it: read mail, and the chosen sources. */
export class SetupEvidenceSource implements SetupEvidence {
  #needs: Needs
  /** The last collection lacks something, so that nothing may hold it for the whole. */
  #isIncomplete = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  sourceId() {
    return 'setup-committed-evidence'
  }

  async available() {
    return true
  }

  async revision(range: RoutineHistoryRange) {
    if (this.#isIncomplete) return null
    const { mail, sources } = this.#needs
    const revisions = await Promise.all([
      mail()?.taskEvidenceRevision(range) ?? 'none',
      sources.evidenceRevision(),
    ])
    return revisions.includes(null) ? null : sha256Hex(JSON.stringify(revisions))
  }

  currentRevision(range: RoutineHistoryRange) {
    return this.revision(range)
  }

  async collect({ from, through, signal }: Request): Promise<CaptureEvidence[]> {
    signal?.throwIfAborted()
    // Both are awaited to the end, so that a failure of one doesn't lose what the other found.
    const [mail, chosen] = await Promise.allSettled([
      this.#collectMail({ from, through, signal }),
      this.#needs.sources.datedEvidence(),
    ])
    // `allSettled` turns an abort into an ordinary rejection, so it has to be thrown here.
    // Otherwise it would count as a failed source and set the flag.
    signal?.throwIfAborted()
    // Single items that could not be read don't reject `datedEvidence`. They show in
    // `evidenceRevision` instead, which is then null.
    this.#isIncomplete = mail.status === 'rejected' || chosen.status === 'rejected'
    const items = [
      ...(mail.status === 'fulfilled' ? mail.value : []),
      ...(chosen.status === 'fulfilled' ? chosen.value.map((one) => asEvidence(one, through)) : []),
    ]
    // A failure is only thrown when there is nothing to return, that of the mail first.
    if (items.length > 0) return items
    if (mail.status === 'rejected') throw new PrioritiesSourceError('email', mail.reason)
    if (chosen.status === 'rejected') throw chosen.reason
    return []
  }

  async #collectMail({ signal, ...range }: Request) {
    const items: CaptureEvidence[] = []
    const mail = this.#needs.mail()
    let cursor: string | null = null
    // Without mail the loop runs once, adds nothing and ends on the null cursor.
    do {
      signal?.throwIfAborted()
      const page: Awaited<ReturnType<TaskEmailEvidence['taskEvidence']>> | undefined =
        await mail?.taskEvidence({ ...range, cursor })
      items.push(...(page?.items ?? []))
      cursor = page?.nextCursor ?? null
    } while (cursor)
    return items
  }
}

/** "Tomorrow" in an old text is a day long past, so each keeps its own time. */
function asEvidence({ item, occurredAt }: DatedEvidence, through: string): CaptureEvidence {
  const { id, kind, title, text, revision } = item
  return {
    content: text,
    evidence: {
      sourceId: id,
      kind: kind === 'conversation' ? 'transcript' : 'memory',
      occurredAt: occurredAt ?? through,
      quote: text.slice(0, 2000).trim(),
      label: title.slice(0, 300).trim() || 'Untitled',
      fingerprint: sha256Hex(`${kind}:${id}`),
      connectorId: null,
      providerId: null,
      providerItemId: null,
      documentId: kind === 'memory' ? id : null,
      documentRevision: hexDigestSchema.safeParse(revision).data ?? null,
    },
  }
}
