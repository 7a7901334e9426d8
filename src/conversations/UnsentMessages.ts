import type { ContextAttachment } from '../shared/records/runProfiles.ts'
import type { AttachmentRegistry } from './attachments/AttachmentRegistry.ts'
import type { UnsentMessageStore } from './store/UnsentMessageStore.ts'

interface Needs {
  unsent: UnsentMessageStore
  attachments: Pick<AttachmentRegistry, 'pathOf' | 'registerPaths'>
}

interface Written {
  conversationId: string | null
  text: string
  contexts: ContextAttachment[]
}

/** Keeps what the user is writing beyond the end of the application. Pasted pictures go with it. */
export class UnsentMessages {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  save(workspaceId: string, { conversationId, text, contexts }: Written) {
    const { unsent, attachments } = this.#needs
    const kept = contexts.flatMap((context) => {
      if (context.kind === 'memory') return context
      const path = attachments.pathOf(context)
      return path ? { path } : []
    })
    return unsent.save(workspaceId, { conversationId, text, attachments: kept })
  }

  /** Attaches the files anew; one that is gone by now is left out. */
  async read(workspaceId: string, conversationId: string | null) {
    const { unsent, attachments } = this.#needs
    const message = await unsent.read(workspaceId, conversationId)
    const contexts: ContextAttachment[] = []
    for (const kept of message?.attachments ?? []) {
      if (!('path' in kept)) contexts.push(kept)
      else contexts.push(...(await attachments.registerPaths([kept.path]).catch(() => [])))
    }
    return { text: message?.text ?? '', contexts }
  }
}
