import { WorkspaceWriteCoordinator } from './WorkspaceWriteCoordinator.ts'

/** The one coordinator of the main process. */
export const sharedWriteCoordinator = new WorkspaceWriteCoordinator()
