/*
 * Runs buildMemoryArtifact over a table of tool names, inputs and results and compares the card,
 * or null, that comes back. The first three rows are writes that earn a card; most later ones
 * spoil a single condition.
 */
import { expect, test } from 'vitest'
import { buildMemoryArtifact } from './buildMemoryArtifact.ts'

const revision = 'b'.repeat(64)
/**
 * The last path is the one the card uses, with its backslashes turned into slashes:
 * 'vault\plans\Budget.MD' becomes 'vault/plans/Budget.MD'.
 */
const mutation = {
  schemaVersion: 1,
  mutationId: 'mutation',
  documentId: 'budget',
  beforeRevision: null,
  afterRevision: revision,
  affectedPaths: ['vault/old.md', 'vault\\plans\\Budget.MD'],
  undoToken: 'undo',
  occurredAt: '2030-05-01T08:00:00.000Z',
}
/**
 * The title loses the .MD ending whatever its case, while displayName keeps it.
 */
const card = {
  artifactKind: 'memory',
  documentId: 'budget',
  revision,
  title: 'Budget',
  displayName: 'Budget.MD',
  relativePath: 'vault/plans/Budget.MD',
  operation: 'updated',
}
const creation = { kind: 'note', title: 'The budget', markdown: '' }
const patch = { documentId: 'budget', expectedRevision: revision, markdown: '' }

// 'the result' stands for the row's own result, since a shown memory must come back unchanged.
test.each([
  ['memory_create', creation, mutation, { ...card, title: 'The budget', operation: 'created' }],
  ['memory_patch', patch, mutation, card],
  ['memory_append', { ...patch, content: 'More' }, mutation, card],
  ['memory_create', { ...creation, presentation: 'background' }, mutation, null],
  ['memory_patch', { ...patch, expectedRevision: 'short' }, mutation, null],
  ['memory_patch', patch, { ...mutation, afterRevision: null }, null],
  ['memory_patch', patch, { ...mutation, affectedPaths: [] }, null],
  ['memory_patch', patch, { ...mutation, affectedPaths: ['../outside.md'] }, null],
  ['memory_trash', patch, mutation, null],
  ['memory_show', { documentId: 'budget' }, { ...card, operation: 'shown' }, 'the result'],
  ['memory_show', { documentId: 'budget' }, { ...card, operation: 'created' }, null],
])('%s with %j and the result %j shows %j', (toolName, input, result, expected) => {
  const shown = buildMemoryArtifact(toolName, input, result)
  expect(shown).toEqual(expected === 'the result' ? result : expected)
})
