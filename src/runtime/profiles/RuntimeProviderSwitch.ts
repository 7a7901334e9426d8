import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  type AiProfileSelection,
  type AiProviderSwitchResult,
  sameAiProfileSelection,
} from '../../shared/records/aiProfiles.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import { sameRunProfile } from '../../shared/records/runProfiles.ts'
import type { AiProfileDefaults } from './AiProfileDefaults.ts'

interface Needs {
  /** Fails when work could not go on with the selection. */
  assertReady(profile: AiProfileSelection): Promise<void>
  defaults: AiProfileDefaults
  listConversations(): Promise<ConversationRecord[]>
  setConversationProfile(conversationId: string, profile: AiProfileSelection): Promise<unknown>
}

/** Moves all work of one workspace to one AI: every default, every routine, every conversation. */
export class RuntimeProviderSwitch {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** How many conversations use another AI now. */
  async preview(profile: AiProfileSelection) {
    const conversations = await this.#conversations()
    const others = conversations.filter(
      ({ runProfile }) => runProfile && !sameAiProfileSelection(runProfile, profile),
    )
    return { conversationCount: others.length }
  }

  /** Saves all that it can, and says how much is left. */
  async apply(profile: AiProfileSelection): Promise<AiProviderSwitchResult> {
    const { assertReady, defaults, setConversationProfile } = this.#needs
    await assertReady(profile)
    const [{ routines }, conversations] = await Promise.all([
      defaults.read(),
      this.#conversations(),
    ])
    const applied = await defaults.apply({
      defaultProfile: profile,
      conversationOverride: null,
      backgroundOverride: null,
      routineOverrides: routines.map(({ routineId }) => ({ routineId, profile: null })),
    })
    let updatedConversationCount = 0
    let failedConversationCount = 0
    for (const { conversationId, runProfile } of conversations) {
      // One that names an account as well would still be kept to it.
      if (sameRunProfile(runProfile, profile)) continue
      try {
        await setConversationProfile(conversationId, profile)
        updatedConversationCount++
      } catch (failure) {
        diagnostics.capture('storage.failed', failure, { stage: 'storage' })
        failedConversationCount++
      }
    }
    const isWhole = failedConversationCount + applied.failedRoutineIds.length === 0
    diagnostics.emit('runtime.provider-switch', {
      outcome: isWhole ? 'completed' : 'partial',
      count: updatedConversationCount,
    })
    return { ...applied, updatedConversationCount, failedConversationCount }
  }

  async #conversations() {
    const conversations = await this.#needs.listConversations()
    return conversations.filter(({ trashedAt }) => trashedAt === null)
  }
}
