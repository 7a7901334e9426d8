import { create } from 'zustand'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import type { Transcript } from '../transcript/Transcript.ts'

interface DiscussionState {
  /** What the assistant wants to know; null while priorities are not talked about. */
  question: string | null
}

const firstQuestion = 'What is one priority you want to move forward this week?'

const instruction =
  'Update my priorities with this information. Read any attached material that is relevant, save the correction, and ask one focused question if a concrete next action is unclear.'

/** A new conversation in which the user says what matters most now. */
export class PrioritiesDiscussion {
  readonly use = create<DiscussionState>()(() => ({ question: null }))
  readonly #transcript: Transcript

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  async open() {
    this.use.setState({ question: firstQuestion })
    // Without an answer the first question does as well.
    const question = await readQuestion().catch(() => firstQuestion)
    if (this.use.getState().question !== null) this.use.setState({ question })
  }

  close() {
    this.use.setState({ question: null })
  }

  /** What the AI is told, when the user writes this. */
  promptOf(text: string) {
    return this.use.getState().question === null ? text : `${instruction}\n\n${text}`
  }

  /** Another conversation is about something else. */
  follow() {
    return this.#transcript.use.subscribe(({ conversationId }) => {
      if (conversationId !== null) this.close()
    })
  }
}

async function readQuestion() {
  const picture = await BridgeClient.workingPicture()
  if (picture && picture.priorities.length > 0)
    return 'What would you like to change about your priorities?'
  const missing = picture?.missingContext
  // It may be about the sources of the picture, which the user can't answer in a sentence.
  return missing && !/evidence|document|attach/i.test(missing) ? missing : firstQuestion
}
