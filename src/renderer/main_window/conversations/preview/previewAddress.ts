/*
 * Builds preview addresses from an id and a revision, so that another revision has another
 * address. Both are escaped: the id “a/b” becomes “a%2Fb” and stays one path segment.
 */
import type { FileDeliverableReference } from '../../../../shared/records/deliverables.ts'
import type { LibraryReference } from '../../../../shared/records/library.ts'

const address = (host: string, id: string, revision: string) =>
  `tav-preview://${host}/${encodeURIComponent(id)}?revision=${encodeURIComponent(revision)}`

/** Where the window gets the file itself. */
export const deliverablePreviewUrl = ({ artifactId, revision }: FileDeliverableReference) =>
  address('deliverable', artifactId, revision)

export const libraryPreviewUrl = ({ itemId, revision }: LibraryReference) =>
  address('library', itemId, revision)
