import { create } from 'zustand'
import type {
  EmailThreadDetail,
  ReplyDraft,
  ReplyMode,
} from '../../../../shared/records/emailTriage.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { unknownEmailFailure } from './emailTexts.ts'

interface Needs {
  threadId: string
  /** Hears what went wrong when the mail is no longer shown. */
  onLost: (failure: string) => void
}

interface Events {
  /** The list is to be read again. */
  onChanged: () => void
  /** The draft is empty now. */
  onCleared: () => void
}

interface ReplyState {
  detail: EmailThreadDetail | null
  /** The reply as the user sees it. */
  body: string
  mode: ReplyMode
  /** As it was last saved. */
  draft: ReplyDraft | null
  /** What the user has asked for and waits for. */
  running: string | null
  /** The last thing that happened. */
  news: string
  failure: string | null
}

const saving = 'Saving…'
/** From the last key to the save. */
const pause = 500

/**
 * One mail and the reply to it: each word is saved a moment after it was typed, one write after the
 * other, and nothing but the user's own words ever takes their place.
 */
export class ReplyEditor {
  readonly use = create<ReplyState>()(() => ({
    detail: null,
    body: '',
    mode: 'reply',
    draft: null,
    running: null,
    news: '',
    failure: null,
  }))
  #needs: Needs
  #writes: Promise<unknown> = Promise.resolve()
  #timer: ReturnType<typeof setTimeout> | undefined
  /** Present while the mail is shown. */
  #events: Events | null = null

  constructor(needs: Needs) {
    this.#needs = needs
  }

  open(events: Events) {
    this.#events = events
    if (!this.use.getState().detail) void this.load()
  }

  /** The mail is left: what was typed last is still saved. */
  close() {
    this.#events = null
    this.save().catch((error) => this.#needs.onLost(describe(error)))
  }

  async load() {
    this.use.setState({ failure: null })
    try {
      const detail = await BridgeClient.emailThread(this.#needs.threadId)
      this.use.setState({ detail })
      if (detail.record.draft) this.#apply(detail.record.draft)
    } catch (error) {
      this.use.setState({ failure: describe(error) })
    }
  }

  type(changes: Partial<Pick<ReplyState, 'body' | 'mode'>>) {
    this.use.setState({ ...changes, news: saving })
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.saveQuietly, pause)
  }

  /** Saves what was typed; fails when that can't be saved. */
  save() {
    clearTimeout(this.#timer)
    return this.#write(async () => {
      const { detail, body, mode, draft } = this.use.getState()
      const isSaved = draft ? draft.body === body && draft.mode === mode : body === ''
      if (!detail) return
      if (isSaved) return this.#settle()
      const saved = await this.#edit({ body, mode })
      this.use.setState({ draft: saved, news: 'Saved locally', failure: null })
    })
  }

  /** For saves that the user didn't ask for. */
  saveQuietly = () => this.save().catch((error) => this.#fail(error))

  /** Gives up what isn't saved. */
  discard() {
    const { draft } = this.use.getState()
    this.use.setState({ body: draft?.body ?? '', mode: draft?.mode ?? 'reply' })
  }

  /** Does what the user asks for, with everything saved before it. */
  act(name: string, work: () => Promise<unknown>) {
    return this.#run(name, async () => {
      await this.save()
      await work()
    })
  }

  prepare() {
    const { threadId } = this.#needs
    return this.act('prepare', async () => {
      this.#apply(await BridgeClient.generateEmailDraft(threadId, this.use.getState().mode))
      // The AI has read the latest messages, which belong to the thread now.
      this.use.setState({ detail: await BridgeClient.emailThread(threadId), news: 'Saved locally' })
    })
  }

  /** Never waits: whoever can't save can still take the text elsewhere. */
  async copy() {
    try {
      await BridgeClient.copyConversationResponse(this.use.getState().body)
      this.use.setState({ news: 'Copied' })
    } catch (error) {
      this.use.setState({ failure: describe(error) })
    }
  }

  clear() {
    return this.#run('clear', async () => {
      const { mode } = this.use.getState()
      clearTimeout(this.#timer)
      const draft = await this.#write(() => this.#edit({ body: '', mode }))
      this.#apply(draft)
      const isInMailbox = draft.mailboxDraftId || draft.operationId
      this.use.setState({
        news: isInMailbox
          ? 'Local draft cleared. Any mailbox draft is unchanged.'
          : 'Draft cleared',
      })
      this.#events?.onCleared()
      this.#events?.onChanged()
    })
  }

  /** Puts the reply into the mailbox as a draft. */
  saveInMailbox() {
    const { threadId } = this.#needs
    return this.act('save', async () => {
      const { draft } = this.use.getState()
      if (!draft) throw new Error('Save the local draft first.')
      try {
        const saved = await BridgeClient.saveEmailDraft(threadId, draft.revision)
        this.#apply(saved)
        this.use.setState({
          news:
            saved.saveState === 'saved'
              ? 'Draft saved in your mailbox'
              : 'Mailbox save is not confirmed. Your local draft is safe.',
        })
      } catch (error) {
        // New messages may be why, and the user should see them.
        await this.#readAgain().catch(() => {})
        throw error
      }
    })
  }

  /** The user has read what came after the reply was written. */
  markReviewed() {
    return this.act('review', async () => {
      const { detail, body, mode, draft } = this.use.getState()
      if (!detail || !draft) return
      const reviewedSourceRevision = detail.record.thread.sourceRevision
      this.#apply(await this.#write(() => this.#edit({ body, mode, reviewedSourceRevision })))
    })
  }

  loadFullThread() {
    return this.act('read', async () => {
      this.use.setState({ detail: await BridgeClient.readEmailThread(this.#needs.threadId) })
    })
  }

  async #run(name: string, work: () => Promise<unknown>) {
    if (this.use.getState().running) return
    this.use.setState({ running: name, failure: null })
    try {
      await work()
    } catch (error) {
      this.#fail(error)
    }
    this.use.setState({ running: null })
  }

  /** The user has typed back what was saved. */
  #settle() {
    if (this.use.getState().news === saving) this.use.setState({ news: '' })
  }

  #fail(error: unknown) {
    this.#settle()
    if (this.#events) this.use.setState({ failure: describe(error) })
    else this.#needs.onLost(describe(error))
  }

  /** Each write names the revision that the one before it has made. */
  #write<Result>(write: () => Promise<Result>) {
    const result = this.#writes.then(write)
    this.#writes = result.catch(() => {})
    return result
  }

  async #edit(edit: { body: string; mode: ReplyMode; reviewedSourceRevision?: string }) {
    const { threadId } = this.#needs
    const send = () => {
      const expectedRevision = this.use.getState().draft?.revision ?? null
      return BridgeClient.editEmailDraft({ threadId, expectedRevision, ...edit })
    }
    try {
      return await send()
    } catch (error) {
      if (decodeBridgeError(error).code !== 'conflict') throw error
      // A draft has come into being elsewhere. Without its revision, no word could be saved any more.
      const before = this.use.getState().draft?.revision
      await this.#readAgain()
      const { draft } = this.use.getState()
      if (draft?.revision === before) throw error
      if (edit.body || !draft?.body) return send()
      // The user has seen none of it, so it isn't theirs to clear yet.
      this.#apply(draft)
      throw error
    }
  }

  /** Shows what has changed, and leaves the user's words alone. */
  async #readAgain() {
    const detail = await BridgeClient.emailThread(this.#needs.threadId)
    this.use.setState({ detail, draft: detail.record.draft })
  }

  #apply(draft: ReplyDraft) {
    this.use.setState({ draft, body: draft.body, mode: draft.mode })
  }
}

const describe = (error: unknown) => describeBridgeError(error, unknownEmailFailure)
