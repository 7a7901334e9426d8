/*
 * Chooses the system prompt by the run's mode, with `toolFree` and the presence of media deciding
 * between variants. Interactive and routine runs with tools extend the `claude_code` preset
 * through `providerPrompt`; the narrow worker modes get a text of their own in its place. Optional
 * blocks may be false or undefined, and `joinBlocks` drops them.
 */
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { communicationInstructions } from '../../shared/runtime/communicationInstructions.ts'
import { communicationPreviewSystemPrompt } from '../../shared/runtime/communicationPreviewSystemPrompt.ts'
import { interactiveSystemPrompt } from '../../shared/runtime/interactiveSystemPrompt.ts'
import { maintenanceRoutineInstructions } from '../../shared/runtime/maintenanceRoutineInstructions.ts'
import type { Options } from '../agentSdk.ts'
import { browserAccessInstructions } from '../browser/browserAccessInstructions.ts'
import { buildConnectorEvidenceInstructions } from '../prompts/buildConnectorEvidenceInstructions.ts'
import { externalAccountInstructions } from '../prompts/externalAccountInstructions.ts'
import { localCommandEnvironmentInstructions } from '../prompts/localCommandEnvironmentInstructions.ts'
import type { RunTraits } from './runTraits.ts'
import {
  accountIdentityPrompt,
  calendarRefreshPrompt,
  dailyBriefingPrompt,
  emailClassificationPrompt,
  emailCollectionPrompt,
  emailDraftSavePrompt,
  healthAdjudicationPrompt,
  libraryAnalysisPrompt,
  linkedInPrompt,
  mediaAnalysisPrompt,
  migrationAnalysisPrompt,
  obligationCapturePrompt,
  obligationIntentPrompt,
} from './workerPrompts.ts'

/** What the model reads before the prompt: its role, its limits and the run's circumstances. */
export function systemPrompt(
  request: RunRequest,
  traits: RunTraits,
  hasMedia: boolean,
): Options['systemPrompt'] {
  const { communication } = request
  // There is no default: a new mode needs a case here, or the function returns undefined.
  switch (traits.mode) {
    case 'communication-preview':
      return communicationPreviewSystemPrompt(request)
    case 'linkedin-review':
    case 'linkedin-content-review':
      return `${linkedInPrompt(traits.mode === 'linkedin-content-review')} ${browserAccessInstructions(false)}`
    case 'calendar-refresh':
      return calendarRefreshPrompt
    case 'email-triage':
      // Triage has two kinds of run: one collects mail with tools, the other classifies what it is
      // given without any.
      return traits.toolFree ? emailClassificationPrompt : emailCollectionPrompt
    case 'email-draft-save':
      return emailDraftSavePrompt
    case 'daily-briefing':
      // The `false` for the browser stands for no full control, which `runTraits` grants to
      // interactive runs alone.
      return joinBlocks(
        dailyBriefingPrompt,
        communication &&
          communicationInstructions(communication.preferences, communication.overrides),
        traits.browserResearch && browserAccessInstructions(false),
      )
    case 'account-identity':
      return accountIdentityPrompt
    case 'obligation-capture':
      return obligationCapturePrompt
    case 'obligation-intent':
      return obligationIntentPrompt
    case 'library-analysis':
      // Must agree with `nativeToolsForRun`, which gives this mode `Read` only when there are
      // attachments.
      return hasMedia ? mediaAnalysisPrompt : libraryAnalysisPrompt
    case 'health-adjudication':
      return healthAdjudicationPrompt
    case 'import-review':
      return migrationAnalysisPrompt
    case 'routine':
      // A routine becomes tool-free through `routineExecution.toolFree`, and then gets none of the
      // workspace, environment or account instructions below.
      if (traits.toolFree) return migrationAnalysisPrompt
      return providerPrompt(
        maintenanceRoutineInstructions,
        request.workspaceInstructions,
        localCommandEnvironmentInstructions(request.localExecutionEnvironment),
        externalAccountInstructions(request.externalAccounts),
      )
    case 'interactive':
      if (traits.toolFree) return migrationAnalysisPrompt
      // Unlike in a briefing, the communication instructions are built even when the request has
      // no `communication`; both arguments are then undefined.
      return providerPrompt(
        interactiveSystemPrompt,
        request.workspaceInstructions,
        communicationInstructions(communication?.preferences, communication?.overrides),
        localCommandEnvironmentInstructions(request.localExecutionEnvironment),
        externalAccountInstructions(request.externalAccounts),
        buildConnectorEvidenceInstructions(request.resumeSessionId !== undefined),
        traits.browserResearch && browserAccessInstructions(traits.fullBrowserControl),
      )
  }
}

/**
 * The blocks are appended to the preset's own prompt and do not replace it.
 */
function providerPrompt(...blocks: (string | false | undefined)[]): Options['systemPrompt'] {
  // A recorded prompt would hold a resumed conversation to the preferences and accounts of its start.
  return {
    type: 'preset',
    preset: 'claude_code',
    append: joinBlocks(...blocks),
    snapshot: false,
  }
}

function joinBlocks(...blocks: (string | false | undefined)[]) {
  // Empty strings go too, so no gap is left: 'A', false, '' and 'B' give 'A', one blank line and
  // 'B'.
  return blocks.filter(Boolean).join('\n\n')
}
