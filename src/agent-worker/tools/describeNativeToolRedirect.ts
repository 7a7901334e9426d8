/*
 * Turns the name of a native tool into advice for the model, naming those product tools that can
 * replace it and are on offer.
 */
import type { LocalToolName } from '../../shared/records/localTools.ts'

const replacements = new Map<string, LocalToolName[]>([
  ['Bash', ['command_execute']],
  ['Write', ['file_write']],
  ['Edit', ['file_read', 'file_patch']],
  ['NotebookEdit', ['command_execute']],
  ['Glob', ['file_list']],
  ['Grep', ['file_search']],
])

/** Tells the model what to use when it reaches for a tool of the provider's agent. */
export function describeNativeToolRedirect(nativeTool: string, productTools: readonly string[]) {
  // Offered names carry the prefix, so it is added before the filter. With only
  // `mcp__tav__file_patch` offered, `Edit` names that one alone.
  const offered = (replacements.get(nativeTool) ?? [])
    .map((name) => `mcp__tav__${name}`)
    .filter((name) => productTools.includes(name))
  if (offered.length > 0) {
    return `Use ${offered.join(' and ')} for this operation. These product tools support authorized local work and record the result.`
  }
  return nativeTool === 'AskUserQuestion'
    ? 'Ask the user directly in your response when clarification is needed.'
    : 'Use the available Tavrin tools to complete this task directly. This native orchestration tool has no execution bridge in the app.'
}
