/*
 * Maps the calls about the application, its settings and the AI defaults to their channels.
 * Entries built with `ask` and `send` need only the channel's name, while the arrow functions
 * assemble the request from plain arguments. `Field` takes the argument types from the contract of
 * the channel.
 */
import { currentPrivacyVersion, currentTermsVersion } from '../../../../shared/records/legal.ts'
import { ask, type Field, invoke, send } from './requests.ts'

/** The application itself and its settings. */
export const applicationRequests = {
  appInfo: ask('app.info'),
  showAbout: ask('app.about'),
  quitApplication: ask('app.quit'),
  openExternal: (target: Field<'external.open', 'target'>) => invoke('external.open', { target }),
  // Callers pass no versions. What is accepted is the pair of versions this build of the page
  // carries.
  acceptLegal: () =>
    invoke('legal.accept', {
      termsVersion: currentTermsVersion,
      privacyVersion: currentPrivacyVersion,
    }),
  // Both fields are fixed, so this reports a single milestone and no other.
  reportWorkingPictureViewed: () =>
    invoke('reporting.milestone', { name: 'result.viewed', feature: 'working-picture' }),

  settings: ask('settings.get'),
  updateSettings: send('settings.update'),
  backgroundOperation: ask('settings.background.get'),
  updateBackgroundOperation: send('settings.background.update'),
  openLoginSettings: ask('settings.background.loginSettings'),
  workspaceAiDefaults: ask('settings.aiDefaults.get'),
  applyWorkspaceAiDefaults: send('settings.aiDefaults.apply'),
  // Takes the same workspace and profile as `switchWorkspaceProvider`, so what was previewed can
  // be handed on unchanged.
  previewWorkspaceAiSwitch: (
    workspaceId: string,
    profile: Field<'settings.aiProvider.preview', 'profile'>,
  ) => invoke('settings.aiProvider.preview', { workspaceId, profile }),
  switchWorkspaceProvider: (
    workspaceId: string,
    profile: Field<'settings.aiProvider.switch', 'profile'>,
  ) => invoke('settings.aiProvider.switch', { workspaceId, profile }),
}
