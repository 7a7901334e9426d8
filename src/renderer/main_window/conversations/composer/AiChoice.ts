import { create } from 'zustand'
import { defaultRunProfile, type RunProfile } from '../../../../shared/records/runProfiles.ts'
import type { ModelCatalog, SkillCatalog } from '../../../../shared/records/runtimeStatus.ts'
import { onAiDefaultsSaved } from '../../shell/ai/saveAiDefaults.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { LatestQuestion } from '../library/LatestQuestion.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { latestRunProfile } from './modelChoices.ts'

interface ChoiceState {
  /** What the next message is answered with. */
  profile: RunProfile
  /** What its provider offers; null until that is known. */
  models: ModelCatalog | null
  skills: SkillCatalog | null
  isReading: boolean
}

/** Which AI answers. */
export class AiChoice {
  readonly use = create<ChoiceState>()(() => ({
    profile: defaultRunProfile('anthropic'),
    models: null,
    skills: null,
    isReading: false,
  }))
  readonly #transcript: Transcript
  readonly #question = new LatestQuestion()
  #revision = 0
  #default = defaultRunProfile('anthropic')
  /** Where the user has chosen by hand: no answer that comes later replaces that. */
  #chosenIn: object | null = null

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  choose(profile: RunProfile) {
    this.#chosenIn = this.#transcript.visit
    this.#use(profile)
  }

  /** Back to what new conversations begin with. */
  reset() {
    this.#use(this.#default)
  }

  /**
   * Reads what the AI offers, unless that is known.
   * @param revision Of its connection: with another one, it may offer something else.
   */
  async readCatalogs(revision: number) {
    if (revision !== this.#revision) this.#forgetCatalogs()
    this.#revision = revision
    const { profile, models, skills, isReading } = this.use.getState()
    if (isReading || (models?.status === 'ready' && skills?.status === 'ready')) return
    const signal = this.#question.ask()
    this.use.setState({ isReading: true })
    const read = async (ask: () => Promise<Partial<ChoiceState>>) => {
      // Without a catalog the provider's own choice holds.
      const answer = await ask().catch(() => ({}))
      if (!signal.aborted) this.use.setState(answer)
    }
    await Promise.all([
      read(async () => ({ models: await BridgeClient.runtimeModelCatalog(profile) })),
      read(async () => ({ skills: await BridgeClient.runtimeSkillCatalog(profile) })),
    ])
    if (!signal.aborted) this.use.setState({ isReading: false })
  }

  follow() {
    void this.#readDefault()
    const ends = [
      this.#transcript.use.subscribe(({ stage, page }, before) => {
        if (stage !== 'open' || before.stage !== 'opening' || !page) return
        const events = page.runs.flatMap((run) => run.events)
        this.#suggest(page.runProfile ?? latestRunProfile(events) ?? this.#default)
      }),
      BridgeClient.onWorkspaceProviderChanged(({ workspaceId, state }) => {
        if (workspaceId !== useAppStore.getState().manifest?.workspaceId) return
        this.#default = state.defaultProfile
        this.reset()
      }),
      onAiDefaultsSaved(() => void this.#readDefault()),
      () => this.#question.cancel(),
    ]
    return () => {
      for (const end of ends) end()
    }
  }

  async #readDefault() {
    // The built-in one stands in for settings that can't be read.
    const settings = await BridgeClient.settings().catch(() => null)
    if (!settings) return
    this.#default = settings.conversationDefaultProfile
    if (this.#transcript.use.getState().conversationId === null) this.#suggest(this.#default)
  }

  #suggest(profile: RunProfile) {
    if (this.#chosenIn !== this.#transcript.visit) this.#use(profile)
  }

  /** Whichever account is signed in answers, not the one of the last message. */
  #use({ accountScope: _, ...profile }: RunProfile) {
    const { profile: before } = this.use.getState()
    this.use.setState({ profile })
    if (profile.providerId === before.providerId && profile.connectionId === before.connectionId)
      return
    this.#forgetCatalogs()
  }

  #forgetCatalogs() {
    this.#question.cancel()
    this.use.setState({ models: null, skills: null, isReading: false })
  }
}
