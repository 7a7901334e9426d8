/*
 * Answers the window's calls about the workspace itself: choosing, opening and creating it, and
 * changing its manifest and communication preferences. Opening, creating and manifest changes wait
 * for their turn in one queue, so that no switch happens in the midst of a change. Calls that
 * concern the open workspace are registered through a wrapper that explains failures of its
 * folder.
 */
import { join } from 'node:path'
import { CommunicationPreferences } from '../../conversations/communication/CommunicationPreferences.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { manifestFile, productFolder } from '../../shared/memory/workspaceLayout.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { readManifest } from '../../workspace/readManifest.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { sendWorkspaceEvent } from '../workspace/sendWorkspaceEvent.ts'
import { switchWorkspace } from '../workspace/switchWorkspace.ts'
import {
  explainingFolderFailures,
  explainWorkspaceFailure,
  workspaceGoneError,
} from '../workspace/workspaceFailure.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerWorkspaceChannels(
  register: RegisterChannel,
  services: ApplicationServices,
) {
  const { shell, manager, desktop } = services
  const { workspace } = shell

  register('workspace.choose', async ({ mode }) => {
    const title = mode === 'create' ? 'Choose a new workspace folder' : 'Choose a Tavrin workspace'
    // A dialog closed without a choice gives no paths and is answered with a null path, not with
    // an error.
    const paths = await desktop.dialogs.open({ title, choose: 'folders', canCreateFolders: true })
    return { path: paths?.[0] ?? null }
  })
  register('workspace.inspect', ({ path }) => manager.inspect(path))
  register('workspace.checkLocation', ({ path }) => manager.checkLocation(path))

  register('workspace.open', ({ path, workspaceId }) =>
    workspace.inTurn(async () => {
      // The order matters: if the folder can't be reopened, this throws before the switch and the
      // present workspace stays in use. The setup draft is cleared last, so a failed opening
      // doesn't lose it.
      const manifest = await manager.reopen(path, workspaceId)
      await switchWorkspace(path, services)
      await services.setupDraft.clear()
      return manifest
    }),
  )
  register('workspace.create', ({ path, personalization }) =>
    workspace.inTurn(async () => {
      const manifest = await manager.create(path, personalization)
      await switchWorkspace(path, services, { created: true })
      return manifest
    }),
  )

  // The calls above name a folder of their own, which need not be the open one, and therefore keep
  // the plain `register`.
  const registerInWorkspace = explainingFolderFailures(register, workspace)
  registerInWorkspace('workspace.current', async () => {
    // The window may ask while the workspace of the last session is still being opened; an answer
    // now would wrongly say that none is open.
    await shell.startupOpening
    const { isOpen, path } = workspace
    const none = { path: null, manifest: null }
    const lastPath = path ?? (await services.settings.read()).activeWorkspacePath
    if (!isOpen || path === null) {
      // A missing folder takes precedence over the failure noted at startup. If no path was ever
      // remembered, `lastPath` is null and only the startup failure, if there is one, is passed
      // on.
      const isGone = lastPath !== null && !(await pathExists(lastPath))
      const failure = isGone ? workspaceGoneError().message : shell.startupFailure
      return { ...none, lastPath, failure }
    }
    try {
      return { path, manifest: await readManifest(path) }
    } catch (error) {
      const failure = await explainWorkspaceFailure(path, error)
      // Only a workspace that can't be found is an answer the window can show in place of the
      // manifest. Other failures are thrown on as errors.
      if (!(failure instanceof ProductError) || failure.code !== 'not-found') throw failure
      return { ...none, lastPath, failure: failure.message }
    }
  })
  registerInWorkspace('workspace.problems', () => {
    // Called for its refusal when no workspace is open; the result isn't needed.
    workspace.requireOpenWorkspace()
    return services.watchers.problems()
  })
  registerManifestChanges(registerInWorkspace, services)
  registerCommunication(registerInWorkspace, services)
}

function registerManifestChanges(register: RegisterChannel, services: ApplicationServices) {
  const { shell, manager, watchers, sendToWindow } = services
  const { workspace } = shell

  // The shared path of all manifest changes. The folder is asked for inside the turn, since a
  // switch queued earlier may have replaced it. The watchers rest while the work writes, so the
  // change is announced here by hand, and only if the work has succeeded.
  const change = <T>(work: (folder: string) => Promise<T>) =>
    workspace.inTurn(async () => {
      const folder = workspace.requireOpenWorkspace()
      const result = await watchers.runWithWatchersStopped(folder, () => work(folder))
      const path = join(folder, productFolder, manifestFile)
      sendWorkspaceEvent(sendToWindow, { type: 'changed', path })
      return result
    })

  register('workspace.organization.update', ({ collections }) =>
    change((folder) => manager.updateCollections(folder, collections)),
  )
  register('workspace.identity.update', ({ tavrinName }) =>
    change((folder) => manager.updateIdentity(folder, tavrinName)),
  )
  register('workspace.timezone.update', ({ preference }) =>
    change(async (folder) => {
      // The manifest is written first, and the time zone it then holds is handed to the running
      // services. Their answer is what the window gets.
      const { timezone } = await manager.updateTimezone(folder, preference)
      return workspace.require('memory').timezones.update(timezone)
    }),
  )
  register('workspace.timezone.get', async () => {
    await shell.startupOpening
    // Asks the running time zone service, which is missing as long as no workspace is open.
    if (workspace.timezones) return workspace.timezones.refresh()
    throw new ProductError('not-found', 'Open a workspace to set its time zone.')
  })
}

function registerCommunication(register: RegisterChannel, { shell, memory }: ApplicationServices) {
  // Made afresh for each call, so it always belongs to the folder open at that moment. Conflicts
  // between calls are left to `expectedRevision`.
  const preferences = () =>
    new CommunicationPreferences(shell.workspace.requireOpenWorkspace(), memory)

  register('workspace.communication.get', () => preferences().get())
  register('workspace.communication.update', (request) =>
    preferences().update(request.preferences, request.expectedRevision),
  )

  register('workspace.communication.preview', ({ id, preferences }) => {
    const { stylePreview } = shell.workspace.require('conversations')
    return stylePreview.generate(id, preferences)
  })
  // Cancelling never demands an open workspace: if it or its conversations are missing, there is
  // nothing to cancel and the answer is false.
  register('workspace.communication.preview.cancel', ({ id }) => ({
    cancelled: shell.workspace.opening?.services.conversations?.stylePreview.cancel(id) ?? false,
  }))
}
