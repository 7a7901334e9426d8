/*
 * Gives AI runs the files and programs of the computer through one tool set built for the open
 * workspace. The real path of the folder is resolved first, because the protected places, the
 * registry of deliverables and the tools are all built on it. Runs then reach the tools in two
 * ways, through the runtime's local work port and through its list of tools. Both are taken away
 * again when the opening ends.
 */
import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { DeliverableRegistry } from '../../../runtime/local/deliverables/DeliverableRegistry.ts'
import { CopyStages } from '../../../runtime/local/files/CopyStages.ts'
import { ProtectedPlaces } from '../../../runtime/local/files/ProtectedPlaces.ts'
import { LocalComputerTools } from '../../../runtime/local/LocalComputerTools.ts'
import { officeFormatOf } from '../../../shared/documents/officeFormats.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceLocalTools {
  deliverables: DeliverableRegistry
}

/** The files and programs of the computer, for AI runs. Without it they do without. */
export async function openLocalTools(opening: WorkspaceOpening): Promise<WorkspaceLocalTools> {
  const { runtime, desktop, writes, documents, userData } = opening.application
  const { authority } = opening.require('policy')
  const { images, application } = desktop
  const workspace = await realpath(opening.folder)
  const data = application.folders.userData
  const places = await ProtectedPlaces.open({ workspace, data, home: homedir() })
  const deliverables = new DeliverableRegistry({
    workspace,
    places,
    images,
    // For a path without a known office format the result is falsy, and the extractor isn't
    // called.
    officeText: (path, maximumCharacters) =>
      officeFormatOf(path) && documents.officeText.extract(path, maximumCharacters),
  })
  const stages = new CopyStages(userData('moves'))
  inBackground(stages.removeLeftovers(), 'storage.failed')
  const tools = new LocalComputerTools({
    workspace,
    places,
    writes,
    stages,
    images,
    deliverables,
    // Read when the tools ask, so the policy isn't fixed at opening.
    readPolicy: () => authority.readPolicy(),
  })
  runtime.ports.localWork = tools
  // The port goes first, so no new work comes in through it while the running work is cancelled.
  opening.onEnd(() => {
    runtime.ports.localWork = undefined
    return tools.cancelAll()
  })
  opening.onEnd(runtime.tools.add(tools))
  return { deliverables }
}
