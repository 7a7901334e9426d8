import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationConversations = object

/** The user's conversations of every workspace. */
export async function startConversations(
  _application: Foundations,
): Promise<ApplicationConversations> {
  return {}
}
