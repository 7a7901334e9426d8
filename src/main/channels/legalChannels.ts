/*
 * Stores the acceptance of the legal terms in the settings. The event follows only once the update
 * has succeeded, and the answer is the acceptance as the store returned it.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { currentLegalAcceptance } from '../../shared/records/legal.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerLegalChannels(
  register: RegisterChannel,
  { settings }: { settings: SettingsStore },
) {
  register('legal.accept', async () => {
    const { legalAcceptance } = await settings.update({ legalAcceptance: currentLegalAcceptance() })
    diagnostics.emit('legal.accepted', { outcome: 'completed' })
    return legalAcceptance!
  })
}
