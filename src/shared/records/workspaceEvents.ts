import * as z from 'zod'
import { memorySummarySchema } from '../memory/memoryDocument.ts'
import { memoryProblemsSchema } from './memoryRepository.ts'

const memoryChangeSchema = z.discriminatedUnion('type', [
  z.object({ type: z.enum(['added', 'changed']), document: memorySummarySchema }),
  z.object({ type: z.literal('deleted'), documentId: z.string().min(1) }),
])
export type MemoryChange = z.infer<typeof memoryChangeSchema>

export const workspaceEventSchema = z.object({
  /** Conflict: the changes that others make to the workspace could not be followed. */
  type: z.enum(['opened', 'changed', 'conflict', 'health']),
  /** The file concerned. */
  path: z.string().nullable(),
  /** The memory document concerned. */
  documentId: z.string().nullable(),
  memoryChanges: z.array(memoryChangeSchema).max(2000).default([]),
  /** How the window brings its memory views up to date: by the changes above, or by reading anew. */
  memoryRefresh: z.enum(['none', 'patch', 'full']).default('none'),
})
export type WorkspaceEvent = z.infer<typeof workspaceEventSchema>

/** What keeps the window from showing the workspace's documents as they are. */
export const workspaceProblemsSchema = memoryProblemsSchema.extend({
  /** False when what other programs change shows only after the workspace was opened again. */
  isWatched: z.boolean(),
})
export type WorkspaceProblems = z.infer<typeof workspaceProblemsSchema>
