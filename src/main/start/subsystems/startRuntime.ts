/*
 * Builds the connections to the two AI providers, the registry over them, and what works with it:
 * tools, capacity and account actions. Both runtimes hold the same `ports` object, which other
 * subsystems fill later. A tool call goes from a runtime through these ports to the dispatcher,
 * after the registry has been asked about the run. Changes of an account all end in one notice,
 * for whoever keeps something that depends on the account.
 */
import { join } from 'node:path'
import { AgentRuntimeHost } from '../../../runtime/claude/AgentRuntimeHost.ts'
import { ClaudeCodeSetup } from '../../../runtime/claude/ClaudeCodeSetup.ts'
import { ClaudeProgram } from '../../../runtime/claude/ClaudeProgram.ts'
import { CodexRuntime } from '../../../runtime/codex/CodexRuntime.ts'
import { discoverCodexExecutable } from '../../../runtime/codex/discoverCodexExecutable.ts'
import { ChatGptBrowserBridge } from '../../../runtime/codex/sources/ChatGptBrowserBridge.ts'
import type { RuntimeConnection } from '../../../runtime/ProviderRuntime.ts'
import { RunProfilePins } from '../../../runtime/profiles/RunProfilePins.ts'
import type { RuntimePorts } from '../../../runtime/RuntimePorts.ts'
import { AccountActions } from '../../../runtime/registry/AccountActions.ts'
import { AccountChanges } from '../../../runtime/registry/AccountChanges.ts'
import { AiCapacityArbiter } from '../../../runtime/registry/AiCapacityArbiter.ts'
import { RuntimeRegistry } from '../../../runtime/registry/RuntimeRegistry.ts'
import { type SourcePorts, scopeSources } from '../../../runtime/registry/scopeSources.ts'
import { ToolDispatcher } from '../../../runtime/tools/ToolDispatcher.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { Notices } from '../../../shared/Notices.ts'
import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationRuntime = Awaited<ReturnType<typeof startRuntime>>

interface RuntimeNotices {
  /** What is known of the provider's account, tools and connectors may hold no longer. */
  accountChanged(providerId: string): void
}

/** The AI agents of this computer, and how many runs they bear at once. */
export async function startRuntime({ desktop, shell, shutDown, settings, userData }: Foundations) {
  const { aiDefaults, workspace } = shell
  const tools = new ToolDispatcher()
  const codexBrowser = new ChatGptBrowserBridge()
  shutDown.onEnd(() => codexBrowser.dispose())
  const ports: RuntimePorts & SourcePorts = {
    async dispatchProductTool(name, input, context) {
      // This comes first, so that a run which the registry rejects never reaches the tool.
      // `registry` is declared further down, which works because this body runs only when a tool
      // is called.
      registry.requireActive(context.runId)
      return tools.execute(name, input, context)
    },
    endBrowserSession: (runId) => void codexBrowser.endRun(runId),
  }
  const notices = new Notices<RuntimeNotices>()
  // Three ways lead here: a sign-in completed late, one made elsewhere, and an account action of
  // the user.
  const accountChanged = (providerId: string) => notices.emit('accountChanged', providerId)

  const signInPages = {
    openLink: (url: string) => desktop.opener.openLink(url),
    writeText: (text: string) => desktop.clipboard.writeText(text),
  }
  // The path is asked for through a function, so a path chosen later can take effect without a new
  // ClaudeProgram.
  const program = new ClaudeProgram(() => aiDefaults.executablePath('anthropic'))
  const codex = new CodexRuntime({
    stateDirectory: join(userData('runtimes'), 'codex'),
    configuredExecutablePath: () => aiDefaults.executablePath('openai'),
    ...signInPages,
    ports,
  })
  // Anthropic has separate objects for setup and runs, which share `program`; for OpenAI the one
  // CodexRuntime does both.
  const connections: RuntimeConnection[] = [
    {
      providerId: 'anthropic',
      connectionId: 'anthropic-claude',
      setup: new ClaudeCodeSetup({ program, ...signInPages }),
      runtime: new AgentRuntimeHost({ program, services: desktop.services, ports }),
    },
    { providerId: 'openai', connectionId: 'openai-codex', setup: codex, runtime: codex },
  ]

  const accounts = new AccountChanges({
    selections: settings,
    completedLate: accountChanged,
    signedInElsewhere: accountChanged,
  })
  const registry = new RuntimeRegistry({
    connections,
    accounts,
    // A call without a mode counts as interactive and gets the conversation profile. Any other
    // mode gets the pinned profile if there is one, and otherwise the background profile.
    defaultProfile: (mode = 'interactive') =>
      mode === 'interactive'
        ? aiDefaults.conversationProfile
        : (RunProfilePins.current ?? aiDefaults.backgroundProfile),
    async scopeSources(request) {
      // The user may have switched workspaces since the request was made. If it names workspace A
      // while B is open, it ends as cancelled and does not get B's sources.
      if (request.workspaceId === workspace.require('memory').manifest.workspaceId) {
        const scoped = await scopeSources(request, ports)
        return { ...scoped, availableTools: tools.names() }
      }
      throw new ProductError('cancelled', 'This workspace has closed.')
    },
  })
  shutDown.onEnd(() => registry.dispose())
  const capacity = new AiCapacityArbiter(registry)
  const accountActions = new AccountActions({
    registry,
    accounts,
    capacity,
    executablePath: (providerId) => aiDefaults.executablePath(providerId),
    // Tries the given path without touching the one in use: for Anthropic a ClaudeProgram is made
    // just for this check, and the shared `program` stays as it is.
    async checkProgram(providerId, path) {
      if (providerId === 'openai') return discoverCodexExecutable(path)
      const { health } = await new ClaudeProgram(() => path).inspect()
      return health
    },
    changed: accountChanged,
  })
  return {
    registry,
    capacity,
    accountActions,
    notices,
    tools,
    /** Claude's program and ChatGPT, for what the user has connected there. */
    claudeProgram: program,
    codex,
    codexBrowser,
    /** Whoever offers something to AI runs puts it in when it starts, and takes it out at its end. */
    ports,
  }
}
