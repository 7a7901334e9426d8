import { create } from 'zustand'
import type {
  ConversationLibraryPreferences,
  ConversationListScope,
  ConversationSummary,
} from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import type { Transcript } from '../transcript/Transcript.ts'

interface LibraryState {
  scope: ConversationListScope
  preferences: ConversationLibraryPreferences
  /** What the rail shows. */
  recent: ConversationSummary[]
  /** All conversations are shown in place of the open one. */
  isBrowsing: boolean
  failure: string | null
}

const defaultPreferences: ConversationLibraryPreferences = {
  lastActivity: 'any',
  groupBy: 'date',
  sort: 'recent',
  readState: 'all',
}

/** The lists of conversations. */
export class Library {
  readonly use = create<LibraryState>()(() => ({
    scope: 'active',
    preferences: defaultPreferences,
    recent: [],
    isBrowsing: false,
    failure: null,
  }))
  readonly #transcript: Transcript

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  browse(isBrowsing: boolean) {
    this.use.setState({ isBrowsing })
  }

  async load() {
    const { lastActivity, sort, readState } = this.use.getState().preferences
    try {
      const { pinned, recent } = await BridgeClient.conversationSidebar({
        lastActivity,
        sort,
        readState,
      })
      this.use.setState({ recent: [...pinned, ...recent], failure: null })
    } catch (error) {
      this.use.setState({ failure: describeBridgeError(error) })
    }
  }

  follow() {
    void this.load()
    return this.#transcript.use.subscribe((now, before) => {
      if (now.stage === 'open' && before.stage === 'opening') this.browse(false)
    })
  }
}
