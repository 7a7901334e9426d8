/*
 * Checks that a library document can be shown, then gives a reference to it together with its
 * absolute path. The path is asked for last, after both refusals.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { LibraryReference } from '../../shared/records/library.ts'
import type { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import type { LibraryService } from './LibraryService.ts'

interface Needs {
  catalog: LibraryCatalog
  files: Pick<LibraryService, 'absolutePath'>
}

/** Finds what a preview shows. */
export class LibraryPreviewResolver {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async resolve(itemId: string, expectedRevision?: string) {
    const { catalog, files } = this.#needs
    const item = catalog.get(itemId)
    // An item can still be in the catalog when its file is gone; it is treated like an unknown
    // one.
    if (!item || item.missingAt)
      throw new ProductError('not-found', 'The Library document is unavailable.')
    const { revision, displayName, relativePath, mediaType, contentKind } = item
    // Without an expected revision the current one is taken. With one, a mismatch is a conflict,
    // so a caller never gets other content than it asked for.
    if (expectedRevision !== undefined && expectedRevision !== revision) {
      const message =
        'This document changed after the preview was created. Open the current version instead.'
      throw new ProductError('conflict', message)
    }
    // No locator, as the preview is about the whole document.
    const reference: LibraryReference = {
      itemId,
      revision,
      displayName,
      relativePath,
      mediaType,
      contentKind,
      locator: null,
    }
    return { reference, absolutePath: await files.absolutePath(itemId) }
  }
}
