/*
 * Reports fixed capabilities, except for the tool names: these are derived from the list built for
 * an interactive run, so they follow changes to that list.
 */
import type { RuntimeCapabilities } from '../shared/records/runtimeStatus.ts'
import { buildToolList } from '../shared/runtime/buildToolList.ts'
import { localToolsForRun } from '../shared/runtime/localToolsForRun.ts'

/** What both AI runtimes can do. */
export function runtimeCapabilities(): RuntimeCapabilities {
  return {
    streaming: true,
    cancellation: true,
    resume: true,
    maxConcurrentRuns: 4,
    modelSelection: true,
    reasoningSelection: true,
    tools: buildToolList('interactive', localToolsForRun({})).map(({ name }) => name),
    connectors: [],
  }
}
