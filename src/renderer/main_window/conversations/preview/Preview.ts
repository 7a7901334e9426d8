import { create } from 'zustand'
import type { ArtifactReference } from '../../../../shared/records/runs.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import type { EventOf } from '../transcript/ConversationTurnView.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { PreviewDismissalStore } from './PreviewDismissalStore.ts'
import { isAutoPreviewable, previewObservationKey } from './previewReferences.ts'

interface PreviewState {
  /** The document beside the conversation. */
  reference: ArtifactReference | null
  /** It covers the conversation. */
  isExpanded: boolean
  /** In per cent of the page. */
  width: number
}

const closed = { reference: null, isExpanded: false }

/** The document that is shown beside the conversation. */
export class Preview {
  readonly use = create<PreviewState>()(() => ({ ...closed, width: 52 }))
  readonly #transcript: Transcript
  #dismissals: PreviewDismissalStore | null = null
  /** The last thing there was to see, by conversation. */
  #observed = new Map<string, string>()

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  /** The user wants to see it. */
  readonly open = (reference: ArtifactReference) => {
    const { conversationId } = this.#transcript.use.getState()
    if (conversationId) this.#dismissals?.clear(conversationId)
    this.use.setState({ reference })
  }

  setExpanded(isExpanded: boolean) {
    this.use.setState({ isExpanded })
  }

  /** The user has seen enough, until there is something new. */
  close() {
    const { conversationId } = this.#transcript.use.getState()
    const newest = this.#findNewest()
    if (conversationId && newest)
      this.#dismissals?.dismiss(conversationId, previewObservationKey(newest))
    this.use.setState(closed)
  }

  follow() {
    const workspaceId = useAppStore.getState().manifest?.workspaceId
    if (workspaceId) this.#dismissals = new PreviewDismissalStore(localStorage, workspaceId)
    return this.#transcript.use.subscribe((now, before) => {
      if (now.conversationId !== before.conversationId) this.use.setState(closed)
      if (now.turns !== before.turns) this.#showNewest()
    })
  }

  #showNewest() {
    const { conversationId } = this.#transcript.use.getState()
    const newest = this.#findNewest()
    if (!conversationId || !newest) return
    const key = previewObservationKey(newest)
    if (this.#observed.get(conversationId) === key) return
    this.#observed.set(conversationId, key)
    if (!this.#dismissals?.isDismissed(conversationId, key))
      this.use.setState({ reference: newest.artifact })
  }

  #findNewest(): EventOf<'artifact'> | undefined {
    const { turns, page } = this.#transcript.use.getState()
    // Whoever reads an earlier part would get one document after another on the way down.
    if (page?.hasNewer) return undefined
    return turns
      .flatMap(({ artifacts }) => artifacts)
      .findLast(({ artifact }) => isAutoPreviewable(artifact))
  }
}
