/*
 * Registers the channels through which the window inspects, signs in to and reconfigures the AI
 * runtimes, and asks them for catalogs and usage. Where a request may leave out the provider, the
 * selected one takes its place. Account and program changes go through accountActions, while
 * catalogs and usage are asked of the connection for a profile and need a workspace path. A chosen
 * program is saved to the settings first and only then copied to the shared defaults.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { findProvider } from '../../shared/records/aiProviders.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { RegisterChannel } from './registerChannel.ts'

/** All but the catalogs also work before there is a workspace. */
export function registerRuntimeSetupChannels(
  register: RegisterChannel,
  { shell, desktop, settings, runtime }: ApplicationServices,
) {
  const { aiDefaults } = shell
  const { registry, accountActions } = runtime
  // A function and not a value, so that each request sees the provider selected at that moment.
  const selected = () => aiDefaults.providerId

  register('runtime.health', async () => (await accountActions.inspect(selected())).health)
  register('runtime.setup.inspect', ({ providerId = selected() }) =>
    accountActions.inspect(providerId),
  )
  register('runtime.setup.authenticate', ({ providerId = selected() }) =>
    accountActions.signIn(providerId),
  )
  register('runtime.setup.signOut', ({ providerId = selected() }) =>
    accountActions.signOut(providerId),
  )
  register('runtime.setup.switchAccount', ({ providerId = selected() }) =>
    accountActions.switchAccount(providerId),
  )
  register('runtime.setup.authentication', async (request) => {
    // The requested provider is turned into a default profile, because the registry looks
    // connections up by profile.
    const { setup } = registry.connection(defaultRunProfile(request.providerId))
    const { authentication } = setup
    // Apart from 'inspect', the action is itself the name of the method called, so a new action
    // needs a method of that name on authentication. The state is read only after the action has
    // finished.
    if (request.action !== 'inspect') await authentication[request.action](request.sessionId)
    return authentication.state()
  })

  register('runtime.chooseExecutable', async ({ providerId = selected() }) => {
    const name = findProvider(providerId)?.runtimeName ?? providerId
    const paths = await desktop.dialogs.open({
      title: `Select the ${name} executable`,
      choose: 'files',
      filters: process.platform === 'win32' ? [{ name, extensions: ['exe'] }] : [],
    })
    const path = paths?.[0]
    if (!path) return { path: null, health: (await accountActions.inspect(selected())).health }
    // Saving is handed over as a callback, so changeProgram decides when the new path is stored.
    const health = await accountActions.changeProgram(providerId, path, () =>
      chooseProgram(providerId, path),
    )
    return { path, health }
  })
  const chooseProgram = async (providerId: string, path: string) => {
    // Merging inside the update keeps the paths of other providers. For 'anthropic' the path is
    // written to both fields; for another id the spread of false adds nothing.
    const { claudeExecutablePath, runtimeExecutablePaths } = await settings.update((stored) => ({
      runtimeExecutablePaths: { ...stored.runtimeExecutablePaths, [providerId]: path },
      ...(providerId === 'anthropic' && { claudeExecutablePath: path }),
    }))
    // Takes what the store returned, so a failed save leaves the defaults in memory as they were.
    Object.assign(aiDefaults, { claudeExecutablePath, runtimeExecutablePaths })
  }

  /** The last workspace may still be opening when the window asks. */
  const workspacePath = async () => {
    const path = await settings.read(({ activeWorkspacePath }) => activeWorkspacePath)
    if (path) return path
    throw new ProductError('runtime-unavailable', 'Open a workspace first')
  }
  register('runtime.modelCatalog', async ({ profile }) =>
    registry.connection(profile).runtime.inspectModelCatalog(await workspacePath()),
  )
  register('runtime.skillCatalog', async ({ profile }) =>
    registry.connection(profile).runtime.inspectSkillCatalog(await workspacePath()),
  )
  register('runtime.usage', async ({ profile, refresh }) =>
    registry.connection(profile).runtime.inspectUsage(await workspacePath(), refresh),
  )
}
