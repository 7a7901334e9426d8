/*
 * Shows the connectors of the AI providers and stores what the user allows and prefers. Reads go
 * to the connected sources of the open workspace; changes are stored there or in its policy, then
 * announced through `followAccessChange`. Answers in the form of a catalog also list the providers
 * in use, which `listProvidersInUse` gathers from run profiles, routines and conversations.
 */
import { providersInUse } from '../../runtime/profiles/providersInUse.ts'
import type { ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { followAccessChange } from './policyChannels.ts'
import type { RegisterChannel } from './registerChannel.ts'

type Needs = Pick<ApplicationServices, 'shell' | 'sendToWindow' | 'conversations'>

export function registerConnectorChannels(register: RegisterChannel, needs: Needs) {
  const { shell } = needs
  const { aiDefaults, workspace } = shell
  const connected = () => workspace.require('connectors').connected
  const conversationProvider = () => aiDefaults.conversationProfile.providerId
  // The providers are read again for each answer, so a list sent after a change fits the profiles
  // as they are then.
  const answer = async (list: ConnectorStatusList) => ({
    ...list,
    settingsProviderIds: await listProvidersInUse(needs),
  })

  register('connectors.status', async ({ refresh }) => {
    const providerId = conversationProvider()
    await connected().refreshConnectorInventory({ force: refresh, providerId })
    return connected().listStatuses()
  })
  register('connectors.catalog', async ({ refresh, providerId }) => {
    const sources = connected()
    if (refresh) {
      // A request without a provider refreshes all those in use, but the answer further down still
      // shows one: that of the current conversation profile.
      const asked = providerId ? [providerId] : await listProvidersInUse(needs)
      for (const id of asked) {
        await sources.buildConnectorAccountCatalog({ providerId: id, refresh })
        // The user may have signed in again outside Tavrin, of which nobody else hears.
        const { routines } = workspace.opening?.services ?? {}
        // The scheduler hears of a provider after its catalog has been built. A workspace without
        // routines has nobody to tell.
        routines?.scheduler.authorizationChanged({ providerId: id })
      }
    }
    return answer(
      await sources.buildConnectorAccountCatalog({
        providerId: providerId ?? conversationProvider(),
      }),
    )
  })
  register('connectors.authority.update', async (authority) => {
    await workspace.require('policy').authority.updateConnectorAuthority(authority)
    // A failed update throws before this line, so no change is announced that wasn't made.
    followAccessChange(needs)
    return answer(await connected().buildConnectorAccountCatalog({ localOnly: true }))
  })
  register('connectors.account.preference.update', async (update) => {
    const list = await connected().updatePreference(update)
    followAccessChange(needs)
    return answer(list)
  })
}

/** Whose connectors the settings show. */
async function listProvidersInUse({ shell, conversations }: Needs) {
  const { workspace } = shell
  const [{ routines, ...profiles }, listed] = await Promise.all([
    workspace.require('runtime').profiles.read(),
    // A computer without a key store has no conversations, but it has connectors.
    conversations.store.listMetadata(workspace.requireWorkspaceId()).catch(() => []),
  ])
  // Routines are split off from the other profiles above, as they wrap theirs differently: `{
  // profile }` becomes `{ runProfile }` here.
  return providersInUse({
    profiles,
    routines: routines.map(({ profile }) => ({ runProfile: profile })),
    conversations: listed,
    // Runs of conversations go with their profiles.
    active: [],
  })
}
