import { registerBackupChannels } from './backupChannels.ts'
import { registerConversationContextChannels } from './conversationContextChannels.ts'
import { registerMemoryChannels } from './memoryChannels.ts'
import { createRegisterChannel, type RegistrarNeeds } from './registerChannel.ts'
import { registerServiceChannels } from './serviceChannels.ts'
import { registerSettingsChannels } from './settingsChannels.ts'
import { registerSetupChannels } from './setupChannels.ts'
import { registerWaitingChannels } from './waitingChannels.ts'
import { registerWorkspaceChannels } from './workspaceChannels.ts'

type NeedsOf<Registrar extends (register: never, needs: never) => void> = Parameters<Registrar>[1]

export type ChannelNeeds = RegistrarNeeds &
  NeedsOf<typeof registerServiceChannels> &
  NeedsOf<typeof registerConversationContextChannels> &
  NeedsOf<typeof registerWorkspaceChannels> &
  NeedsOf<typeof registerMemoryChannels> &
  NeedsOf<typeof registerBackupChannels> &
  NeedsOf<typeof registerSetupChannels> &
  NeedsOf<typeof registerSettingsChannels>

/** Gives every request of the window its handler; must run before the window exists. */
export function registerAllChannels(needs: ChannelNeeds) {
  const register = createRegisterChannel(needs)
  registerServiceChannels(register, needs)
  registerConversationContextChannels(register, needs)
  registerWorkspaceChannels(register, needs)
  registerMemoryChannels(register, needs)
  registerBackupChannels(register, needs)
  registerSetupChannels(register, needs)
  registerSettingsChannels(register, needs)
  registerWaitingChannels(register, needs.shell)
}
