/*
 * Translates library items into rows of `library_items` and back. The row type is derived from the
 * writing direction, so both directions share one set of column names. Reading either checks each
 * item against the schema or leaves that to the caller, as the catalog does for a whole page.
 */
import { type LibraryItem, libraryItemSchema } from '../../shared/records/library.ts'

export type ItemRow = ReturnType<typeof rowOfItem>

/**
 * The keys must match the table's columns and the named parameters of the catalog's upsert. That
 * upsert keeps the stored `discovered_at` and `workspace_id` of an item it already has.
 */
export function rowOfItem(item: LibraryItem) {
  return {
    item_id: item.itemId,
    workspace_id: item.workspaceId,
    relative_path: item.relativePath,
    display_name: item.displayName,
    media_type: item.mediaType,
    content_kind: item.contentKind,
    size: item.size,
    content_hash: item.contentHash,
    revision: item.revision,
    source_memory_path: item.sourceMemoryPath,
    extraction_status: item.extractionStatus,
    analysis_status: item.analysisStatus,
    imported_at: item.importedAt,
    discovered_at: item.discoveredAt,
    updated_at: item.updatedAt,
    missing_at: item.missingAt,
    provenance_json: JSON.stringify(item.provenance),
  }
}

export function libraryItemFromRow(row: ItemRow): LibraryItem {
  return libraryItemSchema.parse(itemFromRow(row))
}

/** For whoever checks many together. */
export function itemFromRow(row: ItemRow) {
  // No column holds `schemaVersion`, so it is always 1 here.
  return {
    schemaVersion: 1,
    itemId: row.item_id,
    workspaceId: row.workspace_id,
    relativePath: row.relative_path,
    displayName: row.display_name,
    mediaType: row.media_type,
    contentKind: row.content_kind,
    size: row.size,
    contentHash: row.content_hash,
    revision: row.revision,
    sourceMemoryPath: row.source_memory_path,
    extractionStatus: row.extraction_status,
    analysisStatus: row.analysis_status,
    importedAt: row.imported_at,
    discoveredAt: row.discovered_at,
    updatedAt: row.updated_at,
    missingAt: row.missing_at,
    provenance: JSON.parse(row.provenance_json),
  }
}
