import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { countSchema } from '../../shared/records/scalars.ts'
import {
  type SetupSourceSelection,
  setupHistorySelectionSchema,
  setupSourceSelectionSchema,
} from '../../shared/records/setupSources.ts'

const textOrNull = z.string().nullable()

/** One conversation of a chosen history. */
const setupHistoryItemSchema = z.strictObject({
  externalId: z.string(),
  conversationId: textOrNull,
  state: z.enum(['pending', 'ready', 'failed']),
  /** It was there before the set-up. */
  retained: z.boolean().default(false),
  batchId: textOrNull,
})
export type SetupHistoryItem = z.infer<typeof setupHistoryItemSchema>

/** A chosen source as it is stored. */
export const setupSourceEntrySchema = setupSourceSelectionSchema.extend({
  /** Of documents their real path, of a history the export file that holds it. */
  sourcePath: textOrNull,
  /** Of the library import. */
  inspectionId: textOrNull,
  batchId: textOrNull,
  emailThreadId: textOrNull.default(null),
  /** While not all conversations of the history are listed. */
  discovery: z
    .strictObject({
      selection: setupHistorySelectionSchema,
      cursor: textOrNull,
      pages: countSchema,
    })
    .nullable()
    .default(null),
  items: z.array(setupHistoryItemSchema).max(100_000),
})
export type SetupSourceEntry = z.infer<typeof setupSourceEntrySchema>

export function newSourceEntry(
  chosen: Pick<SetupSourceEntry, 'kind' | 'label'> & Partial<SetupSourceEntry>,
): SetupSourceEntry {
  return {
    id: randomUUID(),
    providerId: null,
    containerId: null,
    status: 'selected',
    completed: 0,
    total: null,
    duplicates: 0,
    phase: 'Selected',
    problem: null,
    sourcePath: null,
    inspectionId: null,
    batchId: null,
    emailThreadId: null,
    discovery: null,
    items: [],
    ...chosen,
    label: chosen.label.slice(0, 500),
  }
}

/** As the window lists it. */
export function listedSource(entry: SetupSourceEntry): SetupSourceSelection {
  const { id, kind, label, providerId, containerId } = entry
  const { status, completed, total, duplicates, phase, problem } = entry
  return {
    id,
    kind,
    label,
    providerId,
    containerId,
    status,
    completed,
    total,
    duplicates,
    phase,
    problem,
  }
}

/** The counts of a history by its conversations. */
export function historyCounts(items: SetupHistoryItem[]) {
  const retained = items.filter((item) => item.retained).length
  const ready = items.filter(({ state }) => state === 'ready').length
  return { completed: ready - retained, duplicates: retained, total: items.length - retained }
}
