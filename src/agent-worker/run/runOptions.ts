import type { RunMode } from '../../shared/records/runProfiles.ts'
import { operationAccess } from '../../shared/runtime/operationAccess.ts'
import { agentEnvironment, type McpSdkServerConfigWithInstance, type Options } from '../agentSdk.ts'
import { effortLevel } from '../catalogs/effortLevel.ts'
import type { AgentRun } from './AgentRun.ts'
import { systemPrompt } from './systemPrompt.ts'

/** Tools of the provider's agent that act outside Tavrin's rules, so that no run may use them. */
const blockedNativeTools = [
  'Bash',
  'Write',
  'Edit',
  'NotebookEdit',
  'Glob',
  'Grep',
  'Task',
  'Agent',
  'TaskOutput',
  'TaskStop',
  'TodoWrite',
  'TaskCreate',
  'TaskGet',
  'TaskList',
  'TaskUpdate',
  'AskUserQuestion',
  'EnterPlanMode',
  'ExitPlanMode',
  'EnterWorktree',
  'ExitWorktree',
  'CronCreate',
  'CronDelete',
  'CronList',
  'DesignSync',
  'ListAgents',
  'Monitor',
  'PushNotification',
  'RemoteTrigger',
  'ReportFindings',
  'ScheduleWakeup',
  'SendMessage',
  'Workflow',
]

const browserWriteTools = [
  'mcp__claude-in-chrome__file_upload',
  'mcp__claude-in-chrome__gif_creator',
  'mcp__claude-in-chrome__shortcuts_execute',
  'mcp__claude-in-chrome__shortcuts_list',
  'mcp__claude-in-chrome__upload_image',
]

const unsavedModes: readonly RunMode[] = [
  'communication-preview',
  'email-triage',
  'calendar-refresh',
  'email-draft-save',
  'account-identity',
  'linkedin-review',
  'linkedin-content-review',
]

/** Those that some runs may use. */
const permittedNativeTools = ['Read', 'WebSearch', 'WebFetch', 'ToolSearch', 'Skill']

/** The provider's own tools that a run may use. */
export function nativeToolsForRun({ traits, attachments }: AgentRun) {
  const { mode, toolFree, discoveryEnabled, webResearchAllowed, productToolsOffered } = traits
  return [
    ...(discoveryEnabled ? ['ToolSearch'] : []),
    ...(webResearchAllowed ? ['WebSearch', 'WebFetch'] : []),
    ...(mode === 'interactive' && !toolFree ? ['Skill'] : []),
    ...(attachments && (mode === 'library-analysis' || productToolsOffered) ? ['Read'] : []),
  ]
}

/** How the command-line agent is started for a run, once its tools are settled. */
export function runOptions(
  run: AgentRun,
  executablePath: string,
  toolServer: McpSdkServerConfigWithInstance | null,
  hooks: Options['hooks'],
): Options {
  const { request, traits, attachments, nativeTools, productTools } = run
  const { mode, discoveryEnabled, browserResearch, productToolsOffered } = traits
  const { effective } = request.runConfiguration ?? {}
  const sources = settingSources(run)
  const usesConfiguration =
    mode === 'interactive' || mode === 'routine' || mode === 'daily-briefing' || traits.sourceMode
  return {
    abortController: run.abort,
    cwd: request.workspacePath,
    additionalDirectories: attachments ? [attachments.directory] : [],
    pathToClaudeCodeExecutable: executablePath,
    resume: request.resumeSessionId,
    persistSession: unsavedModes.includes(mode) ? false : undefined,
    settingSources: sources,
    skills: nativeTools.includes('Skill') ? 'all' : [],
    // The commands in a skill's text run as soon as it is read, and nobody judges them.
    settings: { disableSkillShellExecution: true },
    // Where older versions of the agent's program look for them.
    settingsDelivery: 'argv',
    systemPrompt: systemPrompt(request, traits, attachments !== null),
    // A briefing may go on past its time while its answer grows.
    includePartialMessages: productToolsOffered || mode === 'daily-briefing',
    includeHookEvents: productToolsOffered,
    forwardSubagentText: productToolsOffered,
    model: (usesConfiguration && effective?.modelId) || undefined,
    effort:
      mode === 'import-review' || mode === 'obligation-intent'
        ? 'low'
        : usesConfiguration
          ? effortLevel(effective?.reasoningOptionId)
          : undefined,
    maxTurns: turnLimit(run),
    outputFormat: request.outputSchema && {
      type: 'json_schema',
      schema: withoutDialect(request.outputSchema),
    },
    ...(browserResearch
      ? { permissionMode: 'bypassPermissions', allowDangerouslySkipPermissions: true }
      : { permissionMode: 'dontAsk' }),
    tools: discoveryEnabled ? { type: 'preset', preset: 'claude_code' } : [...nativeTools],
    disallowedTools: disallowedTools(run),
    mcpServers: toolServer ? { tav: toolServer } : {},
    // Otherwise the user's connectors come by themselves.
    strictMcpConfig: traits.toolFree || request.allowedConnectorTools?.length === 0,
    allowedTools: [
      ...(request.outputSchema ? ['StructuredOutput'] : []),
      ...nativeTools,
      ...productTools,
      // When nobody is left to judge the calls, this list alone decides about them.
      ...[...traits.allowedConnectorTools].filter(
        (name) => operationAccess(name.split('__').at(-1)!) === 'read',
      ),
    ],
    hooks,
    extraArgs: browserResearch ? { chrome: null } : {},
    env: {
      ...agentEnvironment(),
      ENABLE_TOOL_SEARCH: String(discoveryEnabled),
      // The agent's own notes about earlier work are no evidence.
      ...(sources.length === 0 && { CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1' }),
      // The run's caller decides about another attempt, within the time that the work has.
      ...((mode === 'daily-briefing' || request.routineExecution) && {
        CLAUDE_CODE_MAX_RETRIES: '0',
      }),
    },
  }
}

function settingSources({ request, traits }: AgentRun): NonNullable<Options['settingSources']> {
  const { mode, toolFree, linkedInMode, sourceMode } = traits
  const isolated: RunMode[] = ['obligation-capture', 'account-identity', 'daily-briefing']
  if (toolFree || linkedInMode || sourceMode || isolated.includes(mode)) return []
  return [
    ...(mode === 'interactive' ? (['user'] as const) : []),
    ...(request.workspaceInstructions === undefined ? (['project'] as const) : []),
  ]
}

function disallowedTools({ traits, nativeTools }: AgentRun) {
  const { mode, sourceMode, discoveryEnabled, allowedConnectorTools } = traits
  // Runs over selected sources leave every refusal to the rules for tool calls.
  const readsSources = sourceMode || mode === 'account-identity'
  if (readsSources && discoveryEnabled && allowedConnectorTools.size > 0) return []
  return [
    ...blockedNativeTools,
    ...permittedNativeTools.filter((name) => !nativeTools.includes(name)),
    ...(traits.browserResearch && !traits.fullBrowserControl ? browserWriteTools : []),
  ]
}

/** Undefined for no limit: a conversation and a routine without one end by themselves. */
function turnLimit({ request, traits, attachments }: AgentRun) {
  const { mode, toolFree, sourceMode } = traits
  if (request.routineExecution) return request.routineExecution.maxTurns
  if (mode === 'daily-briefing') return request.briefingExecution?.maxTurns ?? 32
  if (mode === 'obligation-intent') return 3
  if (mode === 'library-analysis' && attachments) {
    // Reading a file takes a turn and the answer another; one more is for a read that went wrong.
    return attachments.allowedPaths.size + 2
  }
  if (toolFree) return 1
  if (mode === 'account-identity') return 12
  if (mode === 'obligation-capture') return 16
  return sourceMode ? 32 : undefined
}

/** The provider knows one dialect of JSON Schema and refuses its name. */
function withoutDialect({ $schema: _, ...schema }: Record<string, unknown>) {
  return schema
}
