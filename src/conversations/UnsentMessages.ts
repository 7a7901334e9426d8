import { recordStorageFailure } from '../shared/diagnostics/recordStorageFailure.ts'
import type { ContextAttachment } from '../shared/records/runProfiles.ts'
import type { AttachmentRegistry } from './attachments/AttachmentRegistry.ts'
import type {
  PastedPicture,
  UnsentMessage,
  UnsentMessageStore,
} from './store/UnsentMessageStore.ts'

interface Needs {
  unsent: UnsentMessageStore
  attachments: Pick<AttachmentRegistry, 'find' | 'registerPaths' | 'restorePicture'>
}

interface Written {
  conversationId: string | null
  text: string
  contexts: ContextAttachment[]
}

interface Waiting {
  workspaceId: string
  message: UnsentMessage
  pictures: PastedPicture[]
}

/** The window tells each letter, but each write has to reach the disk. */
const writeDelay = 500

/** Keeps what the user is writing beyond the end of the application, pasted pictures too. */
export class UnsentMessages {
  #needs: Needs
  /** What is not on the disk yet, by workspace and conversation. */
  #waiting = new Map<string, Waiting>()
  #timer: NodeJS.Timeout | undefined
  #onTheirWay = new Set<Waiting>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  save(workspaceId: string, written: Written) {
    const key = JSON.stringify([workspaceId, written.conversationId])
    this.#waiting.set(key, this.#describe(workspaceId, written))
    this.#timer ??= setTimeout(() => this.#write(), writeDelay)
  }

  /**
   * Sends a message, which can take as long as an agent takes to start. Unless it arrives, it is kept
   * again: the window may know nothing of it any more.
   */
  async send<T>(workspaceId: string, written: Written, send: () => Promise<T>) {
    const message = this.#describe(workspaceId, written)
    this.#onTheirWay.add(message)
    try {
      return await send()
    } catch (failure) {
      await this.#keepAgain(message)
      throw failure
    } finally {
      this.#onTheirWay.delete(message)
    }
  }

  async close() {
    for (const message of this.#onTheirWay) await this.#keepAgain(message)
    await this.#write()
  }

  /** Attaches the files anew; one that is gone by now is left out. */
  async read(workspaceId: string, conversationId: string | null) {
    const { unsent, attachments } = this.#needs
    await this.#write()
    const message = await unsent.read(workspaceId, conversationId)
    const attach = async (kept: UnsentMessage['attachments'][number]) => {
      if ('path' in kept) return attachments.registerPaths([kept.path])
      if (!('pictureId' in kept)) return [kept]
      return attachments.restorePicture(await unsent.readPicture(workspaceId, kept.pictureId))
    }
    const contexts: ContextAttachment[] = []
    for (const kept of message?.attachments ?? []) {
      contexts.push(...(await attach(kept).catch(() => [])))
    }
    return { text: message?.text ?? '', contexts }
  }

  #describe(workspaceId: string, { conversationId, text, contexts }: Written): Waiting {
    const attachments: UnsentMessage['attachments'] = []
    const pictures: PastedPicture[] = []
    for (const context of contexts) {
      const { attachment, path, image } = this.#needs.attachments.find(context) ?? {}
      if (context.kind === 'memory') attachments.push(context)
      else if (path) attachments.push({ path })
      else if (attachment && image) {
        attachments.push({ pictureId: attachment.id })
        pictures.push({ attachment, image })
      }
    }
    return { workspaceId, message: { conversationId, text, attachments }, pictures }
  }

  /** Before what was written there since. */
  async #keepAgain(sent: Waiting) {
    // The end of the application may have kept it already.
    if (!this.#onTheirWay.delete(sent)) return
    const { workspaceId, message, pictures } = sent
    const { conversationId } = message
    try {
      await this.#write()
      const since = await this.#needs.unsent.read(workspaceId, conversationId)
      const text = [message.text, since?.text].filter(Boolean).join('\n')
      const attachments = [...message.attachments, ...(since?.attachments ?? [])].slice(0, 10)
      await this.#needs.unsent.save(workspaceId, { conversationId, text, attachments }, pictures)
    } catch (failure) {
      recordStorageFailure(failure)
    }
  }

  /** Never fails. */
  async #write() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const waiting = [...this.#waiting.values()]
    this.#waiting.clear()
    const writes = waiting.map(({ workspaceId, message, pictures }) =>
      this.#needs.unsent.save(workspaceId, message, pictures).catch(recordStorageFailure),
    )
    await Promise.all(writes)
  }
}
