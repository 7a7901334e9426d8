import { create } from 'zustand'
import { isEndOfRun } from '../../../../shared/conversations/isEndOfRun.ts'
import type { EventPosition } from '../../../../shared/records/conversations.ts'
import type { ActiveRun } from '../../../../shared/records/runs.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { rendererDiagnostics } from '../../shell/client/rendererDiagnostics.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { TurnBuilder } from './TurnBuilder.ts'
import {
  mergeTranscriptPage,
  refreshTranscriptPage,
  type TranscriptPage,
  toTranscriptPage,
} from './transcriptPages.ts'
import { unfoldTurns } from './unfoldTurns.ts'

const runsPerPage = 20
const mostRuns = 60
/** The application stores the end of a run a moment after the window hears of it. */
const refreshDelay = 250

interface TranscriptState {
  /** Another one with each conversation that is shown, also with each new one. */
  visit: object
  /** What the page shows; null is a new conversation. */
  conversationId: string | null
  /** Nothing is sent until the conversation is open. */
  stage: 'opening' | 'open' | 'failed'
  /** Why it could not be opened, or more of it not be read. */
  failure: string | null
  /** Its stored runs, as far as they are loaded. One that has just begun has none yet. */
  page: TranscriptPage | null
  /** The message that a search found. */
  target: EventPosition | null
  /** What is read now, above or below the loaded runs. */
  paging: 'older' | 'newer' | null
  /** What there is to see, with the events of runs under way. */
  turns: ConversationTurnView[]
  /** More turns follow with the next frames. */
  isUnfolding: boolean
}

const newConversation: Omit<TranscriptState, 'visit'> = {
  conversationId: null,
  stage: 'open',
  failure: null,
  page: null,
  target: null,
  paging: null,
  turns: [],
  isUnfolding: false,
}

/** The open conversation. */
export class Transcript {
  readonly use = create<TranscriptState>()(() => ({ ...newConversation, visit: {} }))
  /** The user reads the end of the conversation, and sees what comes. */
  isAtEnd = true
  /** To the assistant's questions, for whoever looks something up elsewhere before they answer. */
  readonly writtenAnswers = new Map<string, Record<string, string>>()
  #isInSight = false
  /** The runs that went on while the conversation was open. */
  #liveRuns = new Set<string>()
  #turns = new TurnBuilder()
  #nextFrame: number | undefined

  get visit() {
    return this.use.getState().visit
  }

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
      if (this.visit !== visit) return
      this.use.setState({ page: toTranscriptPage(page), stage: 'open' })
      this.#draw()
    } catch (error) {
      if (this.visit === visit)
        this.use.setState({ stage: 'failed', failure: describeBridgeError(error) })
    }
  }

  openNew() {
    this.#show(newConversation)
  }

  /**
   * A sent message has started a run. Waits until it is in the transcript.
   * @param visit The one in which it was sent: the user may be elsewhere by now.
   */
  async showStarted(run: ActiveRun, visit: object) {
    useAppStore.getState().registerActiveConversationRun(run)
    if (this.visit !== visit) return
    if (this.use.getState().page?.hasNewer) return this.open(run.conversationId)
    this.isAtEnd = true
    this.use.setState({ conversationId: run.conversationId })
    // It may have ended before its start was answered.
    this.#liveRuns.add(run.runId)
    this.#draw()
    void this.refresh()
    const isShown = () => this.use.getState().turns.some(({ runId }) => runId === run.runId)
    await new Promise<void>((resolve) => {
      const look = () => {
        if (this.visit === visit && !isShown()) return
        unsubscribe()
        resolve()
      }
      const unsubscribe = this.use.subscribe(look)
      look()
    })
  }

  async loadAdjacent(direction: 'older' | 'newer') {
    const { page, paging, isUnfolding } = this.use.getState()
    if (!page || paging || isUnfolding || !(direction === 'older' ? page.hasOlder : page.hasNewer))
      return
    const { visit } = this
    this.use.setState({ paging: direction, failure: null })
    let failure: string | null = null
    try {
      const cursor = direction === 'older' ? page.startRun : page.endRun
      await this.#read({ direction, cursor }, (known, adjacent) =>
        mergeTranscriptPage(known, adjacent, direction, mostRuns),
      )
    } catch (error) {
      failure = describeBridgeError(error)
    }
    if (this.visit === visit) this.use.setState({ paging: null, failure })
  }

  /** Brings what is shown up to date, and marks it as read when the user sees it. */
  async refresh() {
    const { conversationId, stage } = this.use.getState()
    if (!conversationId || stage !== 'open') return
    const markRead = this.#isInSight && isWindowInUse()
    try {
      await this.#read({ direction: 'latest', markRead }, (known, latest) =>
        // Above somebody who reads further up, nothing goes.
        refreshTranscriptPage(known, latest, this.isAtEnd ? mostRuns : Number.POSITIVE_INFINITY),
      )
    } catch (error) {
      // What is shown still holds, and the next refresh is never far.
      rendererDiagnostics.capture('renderer.recovery', error)
    }
  }

  /** Says whether the page is in front. */
  setInSight(isInSight: boolean) {
    const hasCome = isInSight && !this.#isInSight
    this.#isInSight = isInSight
    if (hasCome) void this.refresh()
  }

  follow() {
    const look = () => {
      if (isWindowInUse()) void this.refresh()
    }
    let refreshing: ReturnType<typeof setTimeout>
    const unsubscribe = useAppStore.subscribe((now, before) => {
      if (now.activeConversationRuns !== before.activeConversationRuns) this.#followActiveRun()
      if (now.streamedMessages !== before.streamedMessages) this.#drawWithNextFrame()
      if (now.runEvents === before.runEvents) return
      this.#drawWithNextFrame()
      const event = now.runEvents.at(-1)
      if (!event || !isEndOfRun(event) || !this.#liveRuns.has(event.runId)) return
      clearTimeout(refreshing)
      refreshing = setTimeout(() => this.refresh(), refreshDelay)
    })
    window.addEventListener('focus', look)
    document.addEventListener('visibilitychange', look)
    return () => {
      unsubscribe()
      clearTimeout(refreshing)
      cancelAnimationFrame(this.#nextFrame ?? 0)
      window.removeEventListener('focus', look)
      document.removeEventListener('visibilitychange', look)
      // Nobody waits for the answers under way.
      this.#show(newConversation)
    }
  }

  #show(state: typeof newConversation) {
    const visit = {}
    this.#turns = new TurnBuilder()
    this.#liveRuns.clear()
    this.isAtEnd = state.target === null
    this.use.setState({ ...state, visit })
    this.#followActiveRun()
    return visit
  }

  #followActiveRun() {
    const { conversationId } = this.use.getState()
    const { activeConversationRuns } = useAppStore.getState()
    const run = findActiveRunForConversation(activeConversationRuns, conversationId)
    if (!run || this.#liveRuns.has(run.runId)) return
    this.#liveRuns.add(run.runId)
    this.#drawWithNextFrame()
  }

  async #read(
    request: { direction: 'latest' | 'older' | 'newer'; cursor?: number; markRead?: boolean },
    merge: (known: TranscriptPage, read: TranscriptPage) => TranscriptPage,
  ) {
    const { visit } = this
    const { conversationId } = this.use.getState()
    const answer = await BridgeClient.readConversation(conversationId!, {
      limit: runsPerPage,
      ...request,
    })
    if (this.visit !== visit) return
    const read = toTranscriptPage(answer)
    const { page } = this.use.getState()
    this.use.setState({ page: page ? merge(page, read) : read })
    this.#draw()
  }

  /** Hundreds of fragments may come in a second. */
  #drawWithNextFrame() {
    this.#nextFrame ??= requestAnimationFrame(() => {
      this.#nextFrame = undefined
      this.#draw()
    })
  }

  #draw() {
    const { stage, page, target, turns: drawn } = this.use.getState()
    if (stage !== 'open') return
    // The runs under way come after those that are not loaded.
    const liveRuns = page?.hasNewer ? [] : this.#liveRuns
    const all = this.#turns.build(page?.runs ?? [], liveRuns, useAppStore.getState())
    const turns = unfoldTurns(all, drawn, target?.runId)
    const isUnfolding = turns.length < all.length
    const isSame =
      turns.length === drawn.length && turns.every((turn, index) => turn === drawn[index])
    if (!isSame) this.use.setState({ turns, isUnfolding })
    if (isUnfolding) this.#drawWithNextFrame()
  }
}

const isWindowInUse = () => document.hasFocus() && !document.hidden
