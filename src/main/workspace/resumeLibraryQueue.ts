import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/** Lets documents be read again, unless the user has paused the whole review of the set-up. */
export async function resumeLibraryQueue({ services }: WorkspaceOpening) {
  const setup = await services.setup?.journey.state().catch(() => null)
  if (!setup?.reviewPausedAt) services.library?.queue.resume()
}
