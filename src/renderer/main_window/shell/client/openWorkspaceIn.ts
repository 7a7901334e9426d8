import { BridgeClient } from './BridgeClient.ts'

/** Goes on in the workspace that lies in the folder. */
export async function openWorkspaceIn(folder: string) {
  const place = await BridgeClient.checkWorkspaceLocation(folder)
  if (place.state === 'new') throw new Error(`There is no workspace in “${folder}”.`)
  if (place.state !== 'existing') throw new Error(place.message)
  await BridgeClient.openWorkspace(place.path, place.manifest.workspaceId)
}

/** The same in a folder that the user chooses. */
export async function openChosenWorkspace() {
  const { path } = await BridgeClient.chooseWorkspace('open')
  if (path) await openWorkspaceIn(path)
}
