/*
 * Lets the window choose places for backups, make them, restore them and cancel them. The three
 * kinds of copy go through one helper, which gives each an abort signal, sends its progress under
 * the window's operation id and lists it in the shell's backupsUnderWay until it ends. Cancelling
 * looks the operation up there, and so does the shell when it ends all backups.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { BackupProgress } from '../../shared/records/backups.ts'
import { readManifest } from '../../workspace/readManifest.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { switchWorkspace } from '../workspace/switchWorkspace.ts'
import type { RegisterChannel } from './registerChannel.ts'

type Copy<Result> = (
  source: string,
  destination: string,
  options: {
    signal: AbortSignal
    onProgress: (progress: Omit<BackupProgress, 'operationId'>) => void
  },
) => Promise<Result>

const destinationLabels = {
  'full-workspace': 'Tavrin Backup',
  'memory-export': 'Memory Export',
  'restore-destination': 'Restored Tavrin Workspace',
}

export function registerBackupChannels(register: RegisterChannel, services: ApplicationServices) {
  const { shell, desktop, backups, sendToWindow } = services
  const { dialogs, application } = desktop
  const { workspace, backupsUnderWay } = shell

  const run = async <T>(
    copy: Copy<T>,
    source: string,
    { operationId, destination }: { operationId: string; destination: string },
  ) => {
    const stop = new AbortController()
    const ended = copy(source, destination, {
      signal: stop.signal,
      onProgress: (progress) => sendToWindow('backup.progress', { ...progress, operationId }),
    })
    // Both parts are needed: stop asks the copy to end, and ended lets the shell wait until it
    // really has.
    const operation = { stop, ended }
    backupsUnderWay.set(operationId, operation)
    try {
      return await ended
    } finally {
      // A later operation may have taken the same id meanwhile. Only the operation's own entry is
      // removed, so that the later one can still be cancelled.
      if (backupsUnderWay.get(operationId) === operation) backupsUnderWay.delete(operationId)
    }
  }

  register('backup.chooseDestination', async ({ kind }) => {
    if (kind === 'restore') {
      const title = 'Choose a full workspace backup'
      const paths = await dialogs.open({ title, choose: 'folders' })
      return { path: paths?.[0] ?? null }
    }
    const label = destinationLabels[kind]
    const today = new Date().toISOString().slice(0, 10)
    const path = await dialogs.save({
      title: `Choose a location for ${label}`,
      defaultPath: findFreePath(join(application.folders.documents, `${label} ${today}`)),
      canCreateFolders: true,
    })
    return { path }
  })
  // The methods are bound because run calls them as plain functions. The workspace is asked for
  // before run begins, so when that throws, no operation has been listed.
  register('backup.create', (request) =>
    run(backups.createFullBackup.bind(backups), workspace.requireOpenWorkspace(), request),
  )
  register('backup.memoryExport', (request) =>
    run(backups.createMemoryExport.bind(backups), workspace.requireOpenWorkspace(), request),
  )
  register('backup.restore', (request) =>
    workspace.inTurn(async () => {
      const restore = backups.restoreFullBackup.bind(backups)
      const { createdAt, routinesIncluded } = await run(restore, request.source, request)
      // The manifest is read from the restored copy, so this has to wait until the copy is
      // complete.
      const { workspaceId } = await readManifest(request.destination)
      // The user goes on in the restored copy. That of another workspace waits to be opened.
      if (workspaceId === workspace.id) {
        await switchWorkspace(request.destination, services)
      }
      return { restored: true, routinesFrom: routinesIncluded ? createdAt : null }
    }),
  )
  register('backup.cancel', ({ operationId }) => {
    const operation = backupsUnderWay.get(operationId)
    // This only asks the copy to stop and doesn't wait for its end. An id that is not under way
    // answers false.
    operation?.stop.abort()
    return { cancelled: operation !== undefined }
  })
}

/** The dialog would open a folder that is there already: the second backup of a day, in the first. */
function findFreePath(path: string) {
  let free = path
  // Each number is put to the original path, not to the last one tried: when "Memory Export" and
  // "Memory Export (2)" exist, the next is "Memory Export (3)".
  for (let number = 2; existsSync(free); number++) free = `${path} (${number})`
  return free
}
