import { SourcePreparation } from '../../../supervision/turn/SourcePreparation.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Mail and calendars are read once it is known whose they are. */
export function prepareSources(opening: WorkspaceOpening) {
  const connected = () => {
    opening.signal.throwIfAborted()
    return opening.require('connectors').connected
  }
  return new SourcePreparation({
    peek: async ({ providerId }) =>
      connected().buildConnectorAccountCatalog({ providerId, localOnly: true }),
    discover: async ({ profile }) => connected().identifyAccounts(profile.providerId),
  })
}
