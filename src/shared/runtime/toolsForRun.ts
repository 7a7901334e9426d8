import type { RunRequest } from '../records/runRequests.ts'
import { buildToolList } from './buildToolList.ts'
import { localToolsForRun } from './localToolsForRun.ts'

/** Tavrin's tools that fit a run, as far as somebody answers them. */
export function toolsForRun(request: RunRequest, environment = request.localExecutionEnvironment) {
  const tools = buildToolList(request.mode, localToolsForRun(request), environment)
  const { availableTools } = request
  // A model that is offered a tool without a service would try it again and again.
  return availableTools ? tools.filter(({ name }) => availableTools.includes(name)) : tools
}
