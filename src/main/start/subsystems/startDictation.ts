import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationDictation = object

/** Writes down what the user says. */
export async function startDictation(_application: Foundations): Promise<ApplicationDictation> {
  return {}
}
