/*
 * Answers the requests of the import protocol by handing them to one source adapter held in module
 * state. The initialize request has to come first, because the other handlers fetch the adapter
 * when they run and fail without one. A preview is built from the same full extraction that
 * extract returns.
 */
import { serveRequests } from '../platform/service/serveRequests.ts'
import { buildImportPreview } from '../shared/conversations/buildImportPreview.ts'
import type { ImportSourceAdapter } from '../shared/conversations/ImportSourceAdapter.ts'
import { conversationImportProtocol } from '../shared/conversations/importProtocol.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { createImportSource } from './createImportSource.ts'

// The process that reads what other assistants left on this computer. Each serves one source.

let source: ImportSourceAdapter | undefined

serveRequests('import', {
  protocol: conversationImportProtocol,
  handlers: {
    // A further call replaces the source. When the location is refused, the error comes before the
    // assignment, so an earlier source stays in use.
    initialize(location) {
      source = createImportSource(location)
      return null
    },
    inspect: () => openSource().inspect(),
    listContainers: () => openSource().listContainers(),
    async refresh() {
      await openSource().refresh()
      return null
    },
    async selectFile({ path }) {
      const source = openSource()
      // selectFile is optional on an adapter, so a source without it is refused with a clear
      // error.
      if (!source.selectFile) {
        throw new ProductError('unsupported', 'This source does not accept export files.')
      }
      await source.selectFile(path)
      return null
    },
    list: (query) => openSource().list(query),
    preview: async ({ externalConversationId }) =>
      buildImportPreview(await openSource().extract(externalConversationId)),
    extract: ({ externalConversationId }) => openSource().extract(externalConversationId),
  },
})

function openSource() {
  if (source) return source
  throw new ProductError('runtime-unavailable', 'Conversation import worker is not initialized')
}
