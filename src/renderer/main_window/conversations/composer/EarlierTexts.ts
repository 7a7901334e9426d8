import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import {
  appendPromptHistory,
  navigatePromptHistory,
  notWalking,
  promptHistoryKeyApplies,
} from './promptHistory.ts'

/**
 * What the arrow keys bring back into the field: the messages sent in this workspace, and every text
 * that had to make room for another, for as long as the window is open.
 */
export class EarlierTexts {
  #texts: string[] = []
  #putAside: string[] = []
  #navigation = notWalking

  addSent(text: string) {
    this.#texts = appendPromptHistory(this.#texts, text)
  }

  addPutAside(text: string) {
    this.#putAside = appendPromptHistory(this.#putAside, text)
    this.addSent(text)
  }

  /**
   * The text that an arrow key shows; null when it only moves the caret.
   * @param selection Where it begins and ends in the text of the field.
   */
  walk(text: string, [start, end]: [number, number], direction: 'older' | 'newer') {
    if (!promptHistoryKeyApplies(text, start, end, direction, this.#navigation)) return null
    const step = navigatePromptHistory(this.#texts, text, this.#navigation, direction)
    if (step) this.#navigation = step.navigation
    return step?.value ?? null
  }

  /** The user goes on with the text that is shown. The one before the walk is not lost for it. */
  endWalk() {
    const { draft } = this.#navigation
    this.#navigation = notWalking
    if (draft) this.addPutAside(draft)
  }

  /** Reads what was sent before in the workspace. */
  follow() {
    let isFollowed = true
    const read = async () => {
      const { items } = await BridgeClient.conversationPromptHistory()
      if (!isFollowed) return
      const since = this.#texts
      this.#texts = items
      for (const text of since) this.addSent(text)
    }
    // Without them, the keys bring back what is written from now on.
    read().catch(() => {})
    return () => {
      isFollowed = false
      this.#texts = this.#putAside
    }
  }
}
