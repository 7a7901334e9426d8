import { create } from 'zustand'
import type { ConversationPage, EventPosition } from '../../../../shared/records/conversations.ts'
import type { ActiveRun } from '../../../../shared/records/runs.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'

const runsPerPage = 20

interface TranscriptState {
  /** What the page shows; null is a new conversation. */
  conversationId: string | null
  /** Nothing is sent until the conversation is open. */
  stage: 'opening' | 'open' | 'failed'
  /** Why it could not be opened. */
  failure: string | null
  /** Its stored runs, as far as they are loaded. One that has just begun has none yet. */
  page: ConversationPage | null
  /** The message that a search found. */
  target: EventPosition | null
  /** What is read now, above or below the loaded runs. */
  paging: 'older' | 'newer' | null
  /** What there is to see, with the events of runs under way. */
  turns: ConversationTurnView[]
}

const newConversation: TranscriptState = {
  conversationId: null,
  stage: 'open',
  failure: null,
  page: null,
  target: null,
  paging: null,
  turns: [],
}

/** The open conversation. */
export class Transcript {
  readonly use = create<TranscriptState>()(() => newConversation)
  /** Another one with each conversation that is shown, also with each new one. */
  visit = {}

  /** @param target Opens the conversation at this message, which leaves it unread. */
  async open(conversationId: string, target: EventPosition | null = null) {
    const visit = this.#show({ ...newConversation, conversationId, target, stage: 'opening' })
    try {
      const page = await BridgeClient.readConversation(conversationId, {
        direction: target ? 'around' : 'latest',
        limit: runsPerPage,
        markRead: !target,
        ...(target && { target }),
      })
      if (this.visit === visit) this.use.setState({ page, stage: 'open' })
    } catch (error) {
      if (this.visit === visit)
        this.use.setState({ stage: 'failed', failure: describeBridgeError(error) })
    }
  }

  openNew() {
    this.#show(newConversation)
  }

  /**
   * A sent message has started a run.
   * @param visit The one in which it was sent: the user may be elsewhere by now.
   */
  showStarted(run: ActiveRun, visit: object) {
    useAppStore.getState().registerActiveConversationRun(run)
    if (this.visit === visit) this.use.setState({ conversationId: run.conversationId })
  }

  follow() {
    return () => {}
  }

  #show(state: TranscriptState) {
    const visit = {}
    this.visit = visit
    this.use.setState(state)
    return visit
  }
}
