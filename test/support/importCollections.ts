/*
 * Provides a source of conversations, its collections and the answers that list them, with the
 * number of discovered conversations added up from the collections given.
 */
import type { ImportContainer } from '../../src/shared/records/conversationImports.ts'

/**
 * Fixed, so that results don't depend on the clock.
 */
const time = '2026-05-01T08:00:00Z'

/** An assistant whose conversations can be imported. */
export const importSource = {
  sourceId: 'codex',
  displayName: 'Codex sessions',
  status: 'available' as const,
  message: 'Ready.',
}

/**
 * The name is also the id, so collections in one list need different names. Each counts one
 * conversation: three make a total of 3.
 */
export const makeCollection = (name: string): ImportContainer => ({
  sourceId: 'codex',
  containerId: name,
  providerLabel: 'Codex',
  name,
  recentActivityAt: time,
  eligibleConversationCount: 1,
  alreadyImportedCount: 0,
  parsingWarning: null,
})

/** What the window hears of the source and its collections. */
export const collectionAnswers = (items: ImportContainer[]) => ({
  'runtime.conversationImports.sources': [importSource],
  'runtime.conversationImports.containers': {
    source: importSource,
    items,
    discoveredConversationCount: items.reduce(
      (total, { eligibleConversationCount }) => total + eligibleConversationCount,
      0,
    ),
    refreshedAt: time,
  },
})
