import { expect, test, vi } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { useAppStore } from './AppStore.ts'

const document = (id: string, title: string) => ({ id, title }) as MemorySummary

test('the documents follow the workspace, and stay when they cannot be read', async () => {
  const invoke = vi.fn().mockResolvedValueOnce([document('b', 'Budget'), document('z', 'Anna')])
  vi.stubGlobal('window', { tav: { invoke } })
  const { loadDocuments, applyMemoryChanges } = useAppStore.getState()
  await loadDocuments()
  applyMemoryChanges([
    { type: 'deleted', documentId: 'gone' },
    { type: 'deleted', documentId: 'b' },
    { type: 'added', document: document('c', 'ämter') },
    { type: 'changed', document: document('z', 'Zoë') },
    { type: 'added', document: document('d', 'Board') },
    // A copied file has the id of the first one, and both are listed.
    { type: 'changed', document: document('d', 'Board 2') },
  ])
  const titles = () => useAppStore.getState().documents.map(({ title }) => title)
  expect(titles()).toEqual(['ämter', 'Board', 'Board 2', 'Zoë'])

  invoke.mockRejectedValue(new Error('{"code":"internal","message":"The disk is away."}'))
  await loadDocuments()
  expect(titles()).toHaveLength(4)
  expect(useAppStore.getState()).toMatchObject({ loading: false, listFailure: 'The disk is away.' })
  invoke.mockResolvedValue([])
  await loadDocuments()
  expect(useAppStore.getState().listFailure).toBe(null)
})

test('opening a document only makes another list when the document has changed', async () => {
  const listed = memoryDocument('Notes/Lease.md', '# Lease')
  const documents = [memoryDocument('Notes/Budget.md'), listed].map(toMemorySummary)
  const invoke = vi.fn().mockResolvedValue(listed)
  vi.stubGlobal('window', { tav: { invoke } })
  useAppStore.setState({ documents })
  await useAppStore.getState().refreshDocument(listed.id)
  expect(useAppStore.getState().documents).toBe(documents)

  const changed = memoryDocument('Notes/Lease.md', '# A lease')
  invoke.mockResolvedValue(changed)
  await useAppStore.getState().refreshDocument(listed.id)
  expect(useAppStore.getState().documents).toEqual([toMemorySummary(changed), documents[0]])
})
