/*
 * Keeps the user's picture in one note and checks whether what was prepared from it still holds.
 * Each change hands the note a function that builds the next picture from the stored one. Changes
 * that affect preparation go through `outdated`, which marks the picture stale and gives it a new
 * input revision. The checks first compare the caller's revision and date with the stored picture,
 * then ask the evidence collector whether the sources still say the same.
 */
import { randomUUID } from 'node:crypto'
import type { SetupPicture } from '../setup/SetupPicture.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import type {
  PictureEvidence,
  Priority,
  WorkingPicture,
  WorkingPictureEdit,
} from '../shared/records/workingPicture.ts'
import { usablePriorities } from '../shared/setup/usablePriorities.ts'
import type { PrioritiesEvidenceCollector } from './evidence/PrioritiesEvidenceCollector.ts'
import { type PictureNote, pictureNoteId } from './PictureNote.ts'
import { isUsers, joinParts, userEvidence } from './priorityTexts.ts'

interface Needs {
  note: PictureNote
  evidence: Pick<PrioritiesEvidenceCollector, 'read' | 'readMany' | 'validateResult'>
  today(): string
}

/**
 * Counts found priorities as well as stated ones.
 */
export const mostPriorities = 3
export const longestResponsibilities = 12_000

/** The user's priorities: what the user changes about them, and whether they still hold. */
export class WorkingPictureService implements SetupPicture {
  #needs: Needs
  #isHeld = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  read() {
    return this.#needs.note.read()
  }

  // What the user changes. Each has the priorities prepared again.

  /** Makes an empty picture where there is none. */
  async initialize() {
    // The function looks at `stored` again because another change may have made a picture after
    // the read; that one is kept.
    return (
      (await this.read()) ?? this.#needs.note.replace((stored) => stored ?? this.#newPicture(''))
    )
  }

  setResponsibilities(responsibilities: string) {
    return this.#needs.note.replace((stored) => {
      if (!stored) return this.#newPicture(responsibilities)
      // The same text leaves the picture as it is, so its priorities do not become stale.
      if (stored.responsibilities === responsibilities) return stored
      // Priorities found under the old responsibilities are dropped, while those that `isUsers`
      // accepts stay.
      return outdated({ ...withoutFindings(stored), responsibilities })
    })
  }

  addContext(text: string) {
    return this.#needs.note.replace((given) => {
      const stored = given ?? this.#newPicture('')
      const responsibilities = joinParts([stored.responsibilities, text.trim()])
      // The limit holds for the joined text, not for the note alone: with 11,990 characters
      // stored, at most 10 more fit, separator included. A blank note is refused with the same
      // message.
      if (!text.trim() || responsibilities.length > longestResponsibilities) {
        throw new ProductError('validation-failed', 'Shorten your note and try again.')
      }
      return outdated({ ...withoutFindings(stored), responsibilities })
    })
  }

  addPriority({ title, nextAction }: Pick<Priority, 'title' | 'nextAction'>) {
    return this.#needs.note.replace((given) => {
      const stored = given ?? this.#newPicture('')
      const { priorities } = stored
      // Comes before the limit, so that adding an existing priority again succeeds even when there
      // are three.
      if (priorities.some((one) => one.title === title && one.nextAction === nextAction))
        return stored
      if (priorities.length === mostPriorities) {
        const message =
          'Your picture already has three priorities. Edit one to make room for this priority.'
        throw conflict(message)
      }
      const added = statedPriority({ id: randomUUID(), title, nextAction })
      // Unlike a change of responsibilities, this keeps the found priorities beside the new one.
      return outdated({ ...stored, priorities: [...priorities, added] })
    })
  }

  edit({ expectedRevision, responsibilities, priorities }: WorkingPictureEdit) {
    return this.#needs.note.change((stored) => {
      // Compared inside the change, against the very picture that the edit would replace. An edit
      // that began from an older revision would otherwise overwrite newer priorities.
      if (stored.revision !== expectedRevision)
        throw conflict('Your priorities changed. Reload them before saving this edit.')
      // A field left out keeps its stored value, but an empty text or an empty list replaces it.
      // All priorities that are handed in become the user's own, pinned and resting on the note,
      // even those sent back unchanged.
      return outdated({
        ...stored,
        responsibilities: responsibilities ?? stored.responsibilities,
        priorities:
          priorities?.map((priority) => ({
            ...priority,
            origin: 'user',
            pinned: true,
            evidenceIds: [pictureNoteId],
          })) ?? stored.priorities,
      })
    })
  }

  /** With `resetSourceReview`, the chosen sources are read from the first one on. */
  async invalidate({ resetSourceReview = false } = {}) {
    if (!(await this.read())) return
    // The priorities stay in the picture while it is stale. Without the reset, the spread of
    // `false` adds nothing and both offsets keep their values.
    await this.#needs.note.change((stored) =>
      outdated({
        ...stored,
        ...(resetSourceReview && { sourceOffset: 0, nextSourceOffset: null }),
      }),
    )
  }

  /**
   * Only remembered in memory; no method here acts on it, so whoever starts a refresh has to ask
   * `isHeld`.
   */
  holdAutomaticRefresh(isHeld: boolean) {
    this.#isHeld = isHeld
  }

  get isHeld() {
    return this.#isHeld
  }

  // What the priorities rest on.

  /** A source as it is now, unless it has changed since. */
  async readEvidence(id: string, pictureRevision: string): Promise<PictureEvidence> {
    const picture = await this.#needs.note.require()
    if (picture.revision !== pictureRevision)
      throw conflict('Your priorities changed. Reload them before opening this source.')
    // The user's own note is built from the picture itself, so the collector is not asked for it.
    if (id === picture.noteId) return userEvidence(picture)
    // An id that the picture does not list as evidence is refused before any source is read.
    const known = picture.evidence.find((item) => item.id === id)
    const current = known && (await this.#needs.evidence.read(id))
    if (current && current.revision === known.revision) return current
    throw conflict('This source changed or was excluded. Refresh your priorities.')
  }

  /** Whether a prepared picture and its results are still the current ones. */
  async validate(revision: string, localDate: string) {
    const picture = await this.#readCurrent(revision, localDate)
    // A picture without priorities does not count as valid, but one with priorities and no results
    // passes, since `every` is true for an empty list.
    if (!picture?.priorities.length) return false
    const { evidence } = this.#needs
    const checks = await Promise.all(picture.results.map((each) => evidence.validateResult(each)))
    return checks.every(Boolean)
  }

  /**
   * Stricter than `validate` about wording: the sources of the found priorities are read again and
   * have to contain each quote.
   */
  async validateProof(revision: string, localDate: string) {
    const picture = await this.#readCurrent(revision, localDate)
    const usable = picture ? usablePriorities(picture) : []
    if (!picture || !usable.length) return false
    // What the user has stated or edited needs no proof.
    const quotes = usable
      .filter(({ origin }) => origin !== 'user')
      .flatMap(({ grounding = [] }) => grounding)
    // A source quoted by several priorities is read once.
    const ids = [...new Set(quotes.map(({ evidenceId }) => evidenceId))]
    const revisions = new Map(picture.evidence.map((item) => [item.id, item.revision]))
    const items = new Map((await this.#needs.evidence.readMany(ids)).map((item) => [item.id, item]))
    // A source that is gone, has another revision or lacks the quote makes the whole proof fail.
    // With only the user's priorities there are no quotes, and the answer is true.
    return quotes.every(({ evidenceId, quote }) => {
      const item = items.get(evidenceId)
      return item?.text.includes(quote) && item.revision === revisions.get(evidenceId)
    })
  }

  async #readCurrent(revision: string, localDate: string) {
    const picture = await this.read()
    const isCurrent =
      picture?.revision === revision && picture.localDate === localDate && !picture.stale
    // The date must match the picture and also be today's. A picture for 4 March stops being
    // current once `today()` gives 5 March, even if the caller still asks for 4 March.
    return isCurrent && localDate === this.#needs.today() ? picture : null
  }

  #newPicture(responsibilities: string): WorkingPicture {
    // Starts stale, since nothing has been prepared from it yet.
    return {
      noteId: pictureNoteId,
      revision: 'new',
      inputRevision: randomUUID(),
      localDate: this.#needs.today(),
      updatedAt: new Date(0).toISOString(),
      responsibilities,
      summary: '',
      missingContext: null,
      stale: true,
      priorities: [],
      evidence: [],
      results: [],
    }
  }
}

/** As the user has put it. */
export function statedPriority(priority: Pick<Priority, 'id' | 'title' | 'nextAction'>): Priority {
  // Resting on the note lets `readEvidence` answer from the picture, and the origin `user` exempts
  // it from the quotes in `validateProof`.
  return {
    ...priority,
    reason: 'Your stated priority',
    evidenceIds: [pictureNoteId],
    origin: 'user',
    pinned: true,
  }
}

/** No preparation has these inputs, so the next one begins anew. */
function outdated(picture: WorkingPicture): WorkingPicture {
  // While `stale` is set, `validate` and `validateProof` both answer false.
  return { ...picture, stale: true, inputRevision: randomUUID() }
}

function withoutFindings(picture: WorkingPicture): WorkingPicture {
  return { ...picture, priorities: picture.priorities.filter(isUsers) }
}

function conflict(message: string) {
  return new ProductError('conflict', message)
}
