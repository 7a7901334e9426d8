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

/** Keeps what the user is writing beyond the end of the application. Pasted pictures go with it. */
export class UnsentMessages {
  #needs: Needs
  /** What is not on the disk yet, by workspace and conversation. */
  #waiting = new Map<string, Waiting>()
  #timer: NodeJS.Timeout | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  save(workspaceId: string, { conversationId, text, contexts }: Written) {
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
    const message = { conversationId, text, attachments }
    const key = JSON.stringify([workspaceId, conversationId])
    this.#waiting.set(key, { workspaceId, message, pictures })
    this.#timer ??= setTimeout(() => this.write(), writeDelay)
  }

  /** Whoever ends the application waits for this. Never fails. */
  async write() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const waiting = [...this.#waiting.values()]
    this.#waiting.clear()
    const writes = waiting.map(({ workspaceId, message, pictures }) =>
      this.#needs.unsent.save(workspaceId, message, pictures).catch(recordStorageFailure),
    )
    await Promise.all(writes)
  }

  /** Attaches the files anew; one that is gone by now is left out. */
  async read(workspaceId: string, conversationId: string | null) {
    const { unsent, attachments } = this.#needs
    await this.write()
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
}
