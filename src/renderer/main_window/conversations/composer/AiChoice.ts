import { create } from 'zustand'
import { defaultRunProfile, type RunProfile } from '../../../../shared/records/runProfiles.ts'
import type { Transcript } from '../transcript/Transcript.ts'

interface ChoiceState {
  /** What the next message is answered with. */
  profile: RunProfile
}

/** Which AI answers. */
export class AiChoice {
  readonly use = create<ChoiceState>()(() => ({ profile: defaultRunProfile('anthropic') }))
  readonly #transcript: Transcript

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  choose(profile: RunProfile) {
    this.use.setState({ profile })
  }

  /** Back to what new conversations begin with. */
  reset() {
    this.choose(defaultRunProfile('anthropic'))
  }

  follow() {
    return this.#transcript.use.subscribe(({ page }, before) => {
      if (page?.runProfile && !before.page) this.choose(page.runProfile)
    })
  }
}
