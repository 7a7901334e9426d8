import { AiProviders } from '../../shared/records/aiProviders.ts'
import type { RuntimeDescriptor } from '../../shared/records/runtimeStatus.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noAi, registerWaiting } from './waiting.ts'

export function registerRuntimeSetupChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'runtime.health': (shell) => unknownRuntime(shell).health,
    'runtime.setup.inspect': (shell, { providerId }) => unknownRuntime(shell, providerId),
    'runtime.setup.authenticate': noAi,
    'runtime.setup.authentication': () => ({ sessionId: null, phase: 'idle', canOpen: false }),
    'runtime.setup.signOut': noAi,
    'runtime.setup.switchAccount': noAi,
    'runtime.chooseExecutable': noAi,
    'runtime.modelCatalog': inWorkspace(noAi),
    'runtime.skillCatalog': inWorkspace(noAi),
    'runtime.usage': inWorkspace(noAi),
  })
}

/** What the settings show of a runtime that could not be checked. */
function unknownRuntime(
  { aiDefaults }: ShellState,
  providerId = aiDefaults.providerId,
): RuntimeDescriptor {
  const provider = AiProviders.find(({ id }) => id === providerId)
  return {
    schemaVersion: 1,
    providerId,
    runtimeDisplayName: provider?.runtimeName ?? 'Claude Code',
    canChooseExecutable: true,
    canSignOut: false,
    canSwitchAccount: false,
    health: {
      status: 'unavailable',
      code: 'provider',
      message: 'Tavrin could not check the selected runtime.',
      executablePath:
        providerId === 'anthropic'
          ? aiDefaults.claudeExecutablePath
          : (aiDefaults.runtimeExecutablePaths[providerId] ?? null),
      version: null,
      checkedAt: new Date().toISOString(),
    },
  }
}
