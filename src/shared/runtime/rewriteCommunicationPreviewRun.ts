import { defaultCommunicationStyle } from '../records/defaultCommunicationStyle.ts'
import type { RunRequest } from '../records/runRequests.ts'

export const previewScenarioPrompt =
  'A customer wants an extra feature by Friday. The team is already committed to a launch, and I’m considering promising both. Help me think through what to do.'

/**
 * A sample of the assistant's voice answers one fixed question, in one turn and without tools.
 * Nothing else of the request is kept: the sample is to show the style alone.
 */
export function rewriteCommunicationPreviewRun(request: RunRequest): RunRequest {
  if (request.mode !== 'communication-preview') return request
  const { runId, workspaceId, workspacePath, runConfiguration, mode, communication } = request
  return {
    runId,
    workspaceId,
    workspacePath,
    runConfiguration,
    mode,
    communication: {
      preferences: communication?.preferences ?? { ...defaultCommunicationStyle },
      overrides: '',
      revision: 'preview',
    },
    prompt: previewScenarioPrompt,
    requiredCapabilities: [],
    allowedConnectorTools: [],
    externalAccounts: [],
    connectorDiscoveryEnabled: false,
    routineExecution: { maxTurns: 1, toolFree: true },
  }
}
