/** Other programs, and exports of the memory, read `library_items` by these names. */
export const catalogTables = `
  PRAGMA foreign_keys = ON;

  CREATE TABLE IF NOT EXISTS library_items (
    item_id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL,
    relative_path TEXT NOT NULL UNIQUE COLLATE NOCASE,
    display_name TEXT NOT NULL,
    media_type TEXT NOT NULL,
    content_kind TEXT NOT NULL,
    size INTEGER NOT NULL,
    content_hash TEXT NOT NULL,
    revision TEXT NOT NULL,
    source_memory_path TEXT NOT NULL,
    extraction_status TEXT NOT NULL,
    analysis_status TEXT NOT NULL,
    imported_at TEXT,
    discovered_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    missing_at TEXT,
    provenance_json TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS library_items_hash ON library_items (content_hash, item_id);
  CREATE INDEX IF NOT EXISTS library_items_kind ON library_items (content_kind, relative_path);
  CREATE INDEX IF NOT EXISTS library_items_extraction
    ON library_items (extraction_status, relative_path);
  CREATE INDEX IF NOT EXISTS library_items_imported ON library_items (imported_at DESC, item_id);

  -- The newest one of each item, perhaps of an earlier revision.
  CREATE TABLE IF NOT EXISTS library_extractions (
    item_id TEXT PRIMARY KEY REFERENCES library_items (item_id) ON DELETE CASCADE,
    revision TEXT NOT NULL,
    method TEXT NOT NULL,
    content_path TEXT NOT NULL,
    search_text TEXT NOT NULL
  );

  -- Each row has the rowid of its item.
  CREATE VIRTUAL TABLE IF NOT EXISTS library_fts
    USING fts5 (item_id UNINDEXED, relative_path, display_name, body, tokenize = 'unicode61');

  CREATE TABLE IF NOT EXISTS library_processing_exceptions (
    exception_id TEXT PRIMARY KEY,
    item_id TEXT NOT NULL REFERENCES library_items (item_id) ON DELETE CASCADE,
    revision TEXT NOT NULL,
    kind TEXT NOT NULL,
    detail TEXT NOT NULL,
    occurred_at TEXT NOT NULL,
    resolved_at TEXT,
    UNIQUE (item_id, revision, kind)
  );
  CREATE INDEX IF NOT EXISTS library_processing_exceptions_active
    ON library_processing_exceptions (item_id, resolved_at, occurred_at);
`
