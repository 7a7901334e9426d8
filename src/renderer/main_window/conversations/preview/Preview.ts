import { create } from 'zustand'
import type { ArtifactReference } from '../../../../shared/records/runs.ts'
import type { Transcript } from '../transcript/Transcript.ts'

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

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  readonly open = (reference: ArtifactReference) => {
    this.use.setState({ reference })
  }

  setExpanded(isExpanded: boolean) {
    this.use.setState({ isExpanded })
  }

  close() {
    this.use.setState(closed)
  }

  follow() {
    return this.#transcript.use.subscribe((now, before) => {
      if (now.conversationId !== before.conversationId) this.close()
    })
  }
}
