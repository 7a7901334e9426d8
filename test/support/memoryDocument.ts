import { defaultCollections } from '../../src/shared/memory/classifyMemoryDocument.ts'
import { toIndexedDocument } from '../../src/shared/memory/indexedDocument.ts'
import { defaultFolderNames } from '../../src/shared/memory/workspaceLayout.ts'
import { readMemoryDocument } from '../../src/shared/node/memory/readMemoryDocument.ts'

const organization = {
  collections: defaultCollections(defaultFolderNames),
  folders: defaultFolderNames,
}

/** The document that a new workspace reads from this file; its path is its id unless it names one. */
export function memoryDocument(path: string, text = '') {
  return readMemoryDocument(path, text, organization, (id) => id ?? path).document
}

/** The same document as the index holds it. */
export function indexedDocument(path: string, text = '') {
  return toIndexedDocument(memoryDocument(path, text), text, [])
}
