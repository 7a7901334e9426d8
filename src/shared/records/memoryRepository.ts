import * as z from 'zod'
import type { IndexedDocument } from '../memory/memoryDocument.ts'
import { hexDigestSchema, recordIdSchema, utcDateTimeSchema } from './scalars.ts'

/** A file below the memory root that changed. */
const memoryFileChangeSchema = z.object({
  type: z.enum(['added', 'changed', 'deleted']),
  relativePath: z.string().min(1),
})
export type MemoryFileChange = z.infer<typeof memoryFileChangeSchema>

/** What a refresh brought into the index and what left it. */
export interface MemoryRefreshResult {
  upserted: IndexedDocument[]
  deletedDocumentIds: string[]
}

/** What the user has to know of the files in the memory folder. Paths are relative to it. */
export const memoryProblemsSchema = z.object({
  /**
   * For each change that a crash interrupted: the documents that were edited before it could be taken
   * back, and stay as they are. None when the change left no readable record.
   */
  interruptedChanges: z.array(z.array(z.string())),
  /** Files whose names differ in letter case alone. Only the first of each group is a document. */
  nameClashes: z.array(z.array(z.string())),
  /** Files and folders that cannot be read. */
  unreadable: z.array(z.string()),
})
export type MemoryProblems = z.infer<typeof memoryProblemsSchema>

export const memoryValidationIssueSchema = z.object({
  id: z.string(),
  severity: z.enum(['certain', 'candidate', 'informational']),
  code: z.string(),
  message: z.string(),
  documentId: z.string().nullable(),
  path: z.string().nullable(),
  fixable: z.boolean(),
})
export type MemoryValidationIssue = z.infer<typeof memoryValidationIssueSchema>

const memoryIdentityRecordSchema = z.object({
  id: recordIdSchema,
  path: z.string().min(1),
  revision: hexDigestSchema,
})
export type MemoryIdentityRecord = z.infer<typeof memoryIdentityRecordSchema>

/** `identities.json`: how documents without an id of their own keep the one they were given. */
const memoryIdentityFileSchema = z.object({
  schemaVersion: z.literal(1),
  records: z.array(memoryIdentityRecordSchema),
})
export type MemoryIdentityFile = z.infer<typeof memoryIdentityFileSchema>

/** What the index of one device holds, by which memory health sees whether it is current. */
const memoryIndexSnapshotSchema = z.object({
  schemaVersion: z.literal(1),
  workspaceId: recordIdSchema,
  generatedAt: utcDateTimeSchema,
  /** The revision of each indexed document by its path. */
  sourceHashes: z.record(z.string(), hexDigestSchema),
})
export type MemoryIndexSnapshot = z.infer<typeof memoryIndexSnapshotSchema>
