import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationRuntime = object

/** The AI agents of this computer, and how many runs they bear at once. */
export async function startRuntime(_application: Foundations): Promise<ApplicationRuntime> {
  return {}
}
