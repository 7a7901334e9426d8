import type { CatalogOptions } from '../../../runtime/tools/sourcePorts.ts'
import { SourcePreparation } from '../../../supervision/turn/SourcePreparation.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Mail and calendars are read once it is known whose they are. */
export function prepareSources(opening: WorkspaceOpening) {
  const list = (options: CatalogOptions) => {
    opening.signal.throwIfAborted()
    return opening.require('connectors').connected.buildConnectorAccountCatalog(options)
  }
  return new SourcePreparation({
    peek: ({ providerId }) => list({ providerId, localOnly: true }),
    discover: ({ profile }) => list({ providerId: profile.providerId, refresh: true }),
  })
}
