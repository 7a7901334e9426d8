import { ProductError } from '../../shared/errors/ProductError.ts'
import { collectionFolderForKind } from '../../shared/memory/classifyMemoryDocument.ts'
import type { MemoryKind } from '../../shared/memory/memoryDocument.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import type { OpenMemory } from './OpenMemory.ts'

/** Where a new document goes when nobody names a path. */
export function defaultPath(
  manifest: WorkspaceManifest,
  kind: MemoryKind,
  title: string,
  id: string,
) {
  const folder = collectionFolderForKind(manifest, kind)
  return `${folder}/${slugifyTitle(title)}-${id.slice(0, 8)}.md`
}

/** The day note of a date. */
export function journalPath({ folders }: WorkspaceManifest, date: string) {
  if (!calendarDateSchema.safeParse(date).success) {
    const message = 'A new journal entry needs a valid date. No file was created.'
    throw new ProductError('validation-failed', message, { date })
  }
  const [year, month] = date.split('-')
  return `${folders.journal}/${year}/${month}/${date}.md`
}

function slugifyTitle(title: string) {
  const slug = title
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return slug.slice(0, 80) || 'untitled'
}

/** Refuses a path where a document is already. */
export async function assertPathIsFree(
  { folder, index }: OpenMemory,
  path: string,
  message: string,
  /** The present path of a document that is about to be moved. */
  ownPath?: string,
) {
  // Two paths that differ in letter case alone would be one file on another computer.
  const similar = index.documents.takenPath(path)
  const isTaken =
    (await folder.exists(path)) ||
    (similar !== undefined && similar !== ownPath && (await folder.exists(similar)))
  if (isTaken) throw new ProductError('conflict', message, { path })
}
