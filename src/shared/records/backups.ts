/*
 * Defines the shapes of a workspace backup: the manifest and entry ledger in its folder, the
 * progress and space figures around a copy, and the receipts of finished operations. The ledger
 * has one entry for each line, and the manifest refers to it by a fixed file name and a hash. The
 * schemas check each record by itself and don't compare its figures with one another.
 */
import * as z from 'zod'
import { countSchema, offsetDateTimeSchema } from './scalars.ts'

/**
 * Checks the length alone: a SHA-256 digest has 256 bits, which makes 64 hex digits of four bits
 * each.
 */
const digestTextSchema = z.string().length(64)

/** Written last into a backup folder: a folder without it is no backup. */
export const backupManifestSchema = z.object({
  formatVersion: z.literal(3),
  kind: z.enum(['full-workspace', 'memory-export']),
  backupId: z.uuid(),
  workspaceId: z.string().min(1),
  workspaceIdentityHash: digestTextSchema,
  createdAt: offsetDateTimeSchema,
  restorable: z.boolean(),
  entryCount: countSchema,
  totalBytes: countSchema,
  entriesFile: z.literal('backup-entries.ndjson'),
  entriesHash: digestTextSchema,
  /** Library items of an export whose source file is missing. */
  unresolvedLibraryReferences: countSchema,
  conversationCount: countSchema,
  conversationsIncluded: z.boolean(),
  routinesIncluded: z.boolean(),
})
export type BackupManifest = z.infer<typeof backupManifestSchema>

/** One line of the entry ledger; its keys are written in this order. */
export const backupEntrySchema = z.object({
  path: z.string().min(1).max(4000),
  size: countSchema,
  sha256: digestTextSchema,
})
export type BackupEntry = z.infer<typeof backupEntrySchema>

/**
 * All phases share this one shape, so the counts must be sent even with `cancelled`, and
 * `currentPath` must be null rather than left out when there is no entry to name.
 */
export const backupProgressSchema = z.object({
  operationId: z.string().min(1),
  phase: z.enum(['preflight', 'copying', 'validating', 'completed', 'cancelled']),
  completedFiles: countSchema,
  totalFiles: countSchema,
  completedBytes: countSchema,
  totalBytes: countSchema,
  /** The entry that was just copied. */
  currentPath: z.string().nullable(),
})
export type BackupProgress = z.infer<typeof backupProgressSchema>

/**
 * Whoever builds this must keep `sufficientSpace` in agreement with the byte counts, since parsing
 * accepts any combination.
 */
const backupPreflightSchema = z.object({
  fileCount: countSchema,
  totalBytes: countSchema,
  availableBytes: countSchema,
  sufficientSpace: z.boolean(),
})
export type BackupPreflight = z.infer<typeof backupPreflightSchema>

/**
 * The entries of `provenance` pass unchecked, so a reader must narrow them before use.
 */
export const libraryProvenanceItemSchema = z.object({
  itemId: z.string(),
  relativePath: z.string(),
  contentHash: z.string(),
  revision: z.string(),
  sourceMemoryPath: z.string(),
  sourceMissing: z.boolean(),
  provenance: z.array(z.unknown()),
})
export type LibraryProvenanceItem = z.infer<typeof libraryProvenanceItemSchema>

/**
 * Spread into both variants of the receipt, so that `status` alone decides the rest: counts for
 * `completed`, an error text for `failed` and `cancelled`.
 */
const receiptFields = {
  receiptId: z.uuid(),
  operation: z.enum(['full-workspace-backup', 'memory-export', 'full-workspace-restore']),
  occurredAt: offsetDateTimeSchema,
}

/** One line of a workspace's backup receipts, appended and never rewritten. */
const backupReceiptSchema = z.discriminatedUnion('status', [
  z.object({
    ...receiptFields,
    status: z.literal('completed'),
    backupId: z.string(),
    entryCount: countSchema,
    totalBytes: countSchema,
  }),
  z.object({
    ...receiptFields,
    status: z.enum(['failed', 'cancelled']),
    error: z.string().max(1000),
  }),
])
export type BackupReceipt = z.infer<typeof backupReceiptSchema>

const materializedFolderProbeSchema = z.object({
  readable: z.boolean(),
  writable: z.boolean(),
  renameAtomic: z.boolean(),
  detail: z.string(),
})
export type MaterializedFolderProbe = z.infer<typeof materializedFolderProbeSchema>
