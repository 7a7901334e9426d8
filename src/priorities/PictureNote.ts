/*
 * Loads and saves the priorities record in a note with a fixed id. A change waits its turn in a
 * queue, loads the note, lets the caller decide and saves against the revision that was loaded.
 * Then the listener is told and the note is read again, so that the answer carries its revision
 * after the save.
 */
import { asMap } from '../shared/asMap.ts'
import { ifFound } from '../shared/errors/ifFound.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode, WorkspaceSaveError } from '../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'
import type { MemoryDocument } from '../shared/memory/memoryDocument.ts'
import { type WorkingPicture, workingPictureSchema } from '../shared/records/workingPicture.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import type { MemoryRepository } from '../workspace/repository/MemoryRepository.ts'
import { ownLines, renderPriorities } from './priorityTexts.ts'

export const pictureNoteId = 'tav-working-picture'

interface Needs {
  memory: Pick<MemoryRepository, 'read' | 'create' | 'patch'>
  clock: Pick<SystemClock, 'now'>
  /** The user's date. */
  today(): string
  /** After every save. */
  changed(): void
}

interface Stored {
  document: MemoryDocument | null
  /** Null when there is none, or none that can be read. */
  picture: WorkingPicture | null
}

/**
 * The Priorities note, whose front matter holds the record. Its changes come one after the other;
 * each answers what is to be saved, or the stored picture itself when nothing is.
 */
export class PictureNote {
  #needs: Needs
  #queue = new KeyedSerialQueue()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(): Promise<WorkingPicture | null> {
    // Reading doesn't wait in the queue, so a read made during a change may still answer the
    // record from before it.
    return readable(await this.#load())
  }

  async require() {
    return (await this.read()) ?? missing()
  }

  change(decide: (stored: WorkingPicture) => WorkingPicture | Promise<WorkingPicture>) {
    return this.#queue.run('picture', async () => {
      const stored = await this.#load()
      // A missing or unreadable record is refused before `decide` runs. The queue is held until
      // `decide` has answered, so it must not wait for another change of this note.
      return this.#apply(stored, await decide(readable(stored) ?? missing()))
    })
  }

  /** The same where there may be none. A record that can't be read makes room; its history stays. */
  replace(decide: (stored: WorkingPicture | null) => WorkingPicture) {
    return this.#queue.run('picture', async () => {
      const stored = await this.#load()
      return this.#apply(stored, decide(stored.picture))
    })
  }

  async #apply(stored: Stored, changed: WorkingPicture) {
    // Compared by identity: to save nothing, `decide` has to return the very object it was given.
    // An equal copy is saved.
    if (changed === stored.picture) return changed
    await this.#save(changed, stored)
    this.#needs.changed()
    return this.require()
  }

  async #load(): Promise<Stored> {
    const document = await ifFound(this.#needs.memory.read(pictureNoteId))
    if (!document) return { document, picture: null }
    const { id: noteId, revision, frontmatter } = document
    // The note's own id and revision come last, so they win over older ones that the front matter
    // may hold.
    const record = { ...asMap(frontmatter.picture), noteId, revision }
    const picture = workingPictureSchema.safeParse(record).data
    if (!picture) return { document, picture: null }
    // Yesterday's priorities are no longer today's.
    const stale = picture.stale || picture.localDate !== this.#needs.today()
    // Marked in the answer alone; loading writes nothing to the note.
    return { document, picture: { ...picture, stale } }
  }

  async #save(changed: WorkingPicture, { document, picture: saved }: Stored) {
    const { memory, clock } = this.#needs
    const updatedAt = clock.now().toISOString()
    // Checked before anything is written: a record that the schema refuses throws here and leaves
    // the note as it was.
    const picture = workingPictureSchema.parse({ ...changed, updatedAt })
    const frontmatter = { workingPicture: true, recordRole: 'planning', picture }
    // Only a note whose record could be read hands on lines of its own; otherwise the new text is
    // just the rendered priorities.
    const own = document && saved ? ownLines(document.markdown, saved) : ''
    const markdown = [renderPriorities(picture), own].filter(Boolean).join('\n\n')
    try {
      if (document) {
        const { id: documentId, revision: expectedRevision } = document
        await memory.patch({ documentId, expectedRevision, markdown, frontmatter })
      } else {
        const note = { kind: 'note', title: 'Priorities', documentId: pictureNoteId } as const
        await memory.create({ ...note, markdown, frontmatter })
      }
    } catch (failure) {
      throw isStorageFailure(failure) ? new WorkspaceSaveError(failure) : failure
    }
  }
}

function isStorageFailure(failure: unknown) {
  // Takes system codes such as ENOSPC or EACCES. A failure that is wrapped already is not wrapped
  // again.
  return (
    !(failure instanceof WorkspaceSaveError) && /^E[A-Z]+$/.test(systemErrorCode(failure) ?? '')
  )
}

function readable({ document, picture }: Stored) {
  // Null gets through only when there is no note. A note with an unreadable record throws instead,
  // so that it isn't taken for an absent one.
  if (!document || picture) return picture
  const message =
    'Your priorities need repair. Restore their planning note or update what you’ve shared.'
  throw new ProductError('validation-failed', message)
}

/**
 * Returning `never` lets callers write `?? missing()` and go on with a value that can't be null.
 */
function missing(): never {
  throw new ProductError('not-found', 'Add a note or a source to begin.')
}
