import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export type WorkspaceRuntime = object

/** Lets AI work of this workspace end with it. The agents themselves serve every workspace. */
export async function openRuntime(opening: WorkspaceOpening): Promise<WorkspaceRuntime> {
  const { registry, capacity } = opening.application.runtime
  opening.onEnd(() => {
    registry.dispose()
    capacity.reset()
  })
  return {}
}
