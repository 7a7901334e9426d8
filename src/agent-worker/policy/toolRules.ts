/*
 * Judges a tool call by walking a fixed list of rules: the first verdict wins, and undefined
 * passes the call on. The order is part of the logic, since a rule that allows a call keeps the
 * later ones from seeing it. Two rules set plannedInput and return nothing, so that the call is
 * still judged further on, with that input. Progress such as the next planned read or the used
 * draft save is kept on the AgentRun and moves while a call is judged.
 */
import { resolve } from 'node:path'
import { asMap } from '../../shared/asMap.ts'
import { researchEnd } from '../../shared/runtime/researchEnd.ts'
import { isBrowserTool } from '../browser/browserTools.ts'
import type { AgentRun } from '../run/AgentRun.ts'
import { describeNativeToolRedirect } from '../tools/describeNativeToolRedirect.ts'
import { extractToolSearchNames } from './extractToolSearchNames.ts'
import { isConnectorTool } from './isConnectorTool.ts'
import { sourceIsolationDenial } from './sourceIsolationDenial.ts'

/** A call that the model wants to make. */
export interface ToolCall {
  id: string
  toolName: string
  input: unknown
  /** Set when the call may run with this input alone, whatever the model gave. */
  plannedInput?: Record<string, unknown>
}

export interface Verdict {
  allowed: boolean
  /** For the model, when the call is refused. */
  reason: string
}

/** Decides about a call, or leaves it to the next rule. */
type ToolRule = (call: ToolCall, run: AgentRun) => Verdict | undefined

/** The run's own rules, in this order; a call that none decides is the main process's to judge. */
const toolRules: readonly ToolRule[] = [
  activeRun,
  structuredResult,
  researchDeadline,
  theOneDraftSave,
  nextPlannedRead,
  connectorSearch,
  sourceIsolation,
  webResearch,
  providerSkill,
  attachmentRead,
  productTool,
  providerTool,
  linkedInReview,
  browserArguments,
]

/**
 * Must be asked once for a call, since rules change the run and the call: a second pass over a
 * planned read would be measured against the plan's next entry.
 */
export function decideByRunRules(call: ToolCall, run: AgentRun) {
  for (const rule of toolRules) {
    const verdict = rule(call, run)
    if (verdict) return verdict
  }
}

/** A stopped agent may go on for seconds, with nobody to answer for what it does. */
function activeRun(_: ToolCall, run: AgentRun) {
  if (run.isOver) return deny('This run is no longer active.')
}

function structuredResult({ toolName }: ToolCall, { request }: AgentRun) {
  // Stands before the draft and plan rules, which would otherwise refuse the tool by its name and
  // leave such a run no way to give its result.
  if (toolName !== 'StructuredOutput') return
  return request.outputSchema
    ? allow('Return the product-requested structured result.')
    : deny('This run did not request a structured result.')
}

function researchDeadline({ id }: ToolCall, run: AgentRun) {
  const end = researchEnd(run.request)
  if (!end) return
  // The reason goes to the model and the remaining fields into the event. The rule emits the event
  // itself because a call refused here does not reach askMainProcess, which emits it for the
  // others.
  const { reason, ...rule } = end
  run.emit({ type: 'policy', toolCallId: id, decision: 'blocked', ...rule })
  return deny(reason)
}

function theOneDraftSave(call: ToolCall, run: AgentRun) {
  if (run.traits.mode !== 'email-draft-save' || call.toolName === 'ToolSearch') return
  const { connectorMutation } = run.request
  // Without a connectorMutation the right side is undefined, which no tool name equals, so the
  // call is refused.
  if (run.draftSaveUsed || call.toolName !== connectorMutation?.toolName) {
    return deny('Only the selected draft save is authorized.')
  }
  // Spent before the later rules and the main process have judged: a save that they refuse has
  // still used up the run's one attempt.
  run.draftSaveUsed = true
  call.plannedInput = connectorMutation.input
}

function nextPlannedRead(call: ToolCall, run: AgentRun) {
  const { connectorReadPlan = [] } = run.request
  if (connectorReadPlan.length === 0 || call.toolName === 'ToolSearch') return
  // Past the end of the plan this is undefined, and the call is refused. With the plan A, B, a
  // call of B at index 0 is denied and leaves the index there; A moves it to 1, then B to 2, after
  // which neither passes.
  const read = connectorReadPlan[run.nextPlannedRead]
  if (call.toolName !== read?.toolName) {
    return deny('Only the next product-planned connector read is permitted.')
  }
  run.nextPlannedRead += 1
  call.plannedInput = read.input
}

function connectorSearch({ toolName, input }: ToolCall, run: AgentRun) {
  if (toolName !== 'ToolSearch') return
  const { discoveryEnabled, allowedConnectorTools } = run.traits
  if (!discoveryEnabled) {
    return deny(
      'Connector discovery is not enabled for this task. Use its supplied tools and evidence.',
    )
  }
  // Comes before the check, so that a search refused for its names is tracked as begun and then as
  // failed.
  run.discovery.searching()
  const isAllowed = (name: string) => allowedConnectorTools.has(name)
  // One name outside the selection refuses the whole search. Since every() is true for an empty
  // list, a search without extracted names passes.
  if (hasSelectedSources(run) && !extractToolSearchNames(input).every(isAllowed)) {
    run.discovery.searchFailed()
    return deny(sourceIsolationDenial(run.request))
  }
  return allow('connector-discovery-only')
}

function sourceIsolation({ toolName }: ToolCall, run: AgentRun) {
  if (!hasSelectedSources(run) || !isConnectorTool(toolName)) return
  // Being selected is not yet permission: the call goes on to the later rules and, if none
  // decides, to the main process.
  if (run.traits.allowedConnectorTools.has(toolName)) return
  run.discovery.denied()
  return deny(sourceIsolationDenial(run.request))
}

function webResearch({ toolName }: ToolCall, { traits }: AgentRun) {
  if (toolName !== 'WebSearch' && toolName !== 'WebFetch') return
  return traits.webResearchAllowed
    ? allow('read-only-public-research')
    : deny(
        'This background task uses only its supplied evidence and selected source tools; public web research is not part of this task.',
      )
}

function providerSkill({ toolName }: ToolCall, { traits }: AgentRun) {
  if (toolName === 'Skill' && traits.mode === 'interactive') {
    return allow('user-invoked-provider-skill')
  }
}

/** Also the one rule of a run that has no tools but this. */
export function attachmentRead({ toolName, input }: ToolCall, run: AgentRun) {
  if (toolName !== 'Read') return
  // The input is whatever the model gave, so both its shape and the type of the path are checked
  // before use. A relative path is resolved against the workspace: 'a.png' in '/work' is looked up
  // as '/work/a.png'.
  const path = asMap(input)?.file_path
  return run.nativeTools.includes('Read') &&
    typeof path === 'string' &&
    run.attachments?.allowedPaths.has(resolve(run.request.workspacePath, path))
    ? allow('user-attached-media')
    : deny(
        'Use mcp__tav__file_view_image for images or mcp__tav__file_read for text in authorized folders. Save generated previews in the workspace. Native Read is limited to direct attachments.',
      )
}

/** The main process judges these when it executes them. */
function productTool({ toolName }: ToolCall, { productTools }: AgentRun) {
  if (productTools.includes(toolName)) return allow('controlled-memory-tool')
}

function providerTool({ toolName }: ToolCall, { productTools }: AgentRun) {
  // A native tool that no earlier rule has decided ends here, so a rule that is to allow one must
  // stand above this in the list.
  if (!toolName.startsWith('mcp__') && !isConnectorTool(toolName)) {
    return deny(describeNativeToolRedirect(toolName, productTools))
  }
}

function linkedInReview({ toolName }: ToolCall, { traits }: AgentRun) {
  if (traits.linkedInMode && !isBrowserTool(toolName)) {
    return deny('LinkedIn review is limited to read-only browser research.')
  }
}

function browserArguments(call: ToolCall, { traits, browserGuard }: AgentRun) {
  if (!traits.browserResearch) return
  // The guard sees the planned input if there is one, since that is what will run. If its callback
  // has already ended the call with a label, the later endCall for the same id is dropped.
  const failure = browserGuard.before({ ...call, input: call.plannedInput ?? call.input })
  if (failure) return deny(JSON.stringify(failure))
}

/** Runs whose connector tools were chosen one by one, so that no other account is read. */
function hasSelectedSources({ traits }: AgentRun) {
  return traits.sourceMode || traits.mode === 'daily-briefing'
}

function allow(reason: string): Verdict {
  return { allowed: true, reason }
}

function deny(reason: string): Verdict {
  return { allowed: false, reason }
}
