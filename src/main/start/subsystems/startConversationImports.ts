import type { Foundations } from '../../ApplicationServices.ts'

export type ApplicationConversationImports = object

/** Brings in conversations that the user had elsewhere. */
export async function startConversationImports(
  _application: Foundations,
): Promise<ApplicationConversationImports> {
  return {}
}
