import type { RunRequest } from '../shared/records/runRequests.ts'
import type { ToolCallContext } from './RuntimePorts.ts'

/** What a run may do when it calls one of Tavrin's tools. */
export function toolCallContext(request: RunRequest): ToolCallContext {
  const { runId, mode = 'interactive', requiredCapabilities = [] } = request
  const { transientAuthorizedRoots: transientRoots = [] } = request
  return { runId, mode, requiredCapabilities, transientRoots }
}
