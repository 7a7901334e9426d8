/*
 * Tests how the app store keeps its list of documents: through loads, batches of changes and the
 * refresh of a single document. Each test puts a fake `window.tav.invoke` in place of the bridge
 * and reads the result from the store. The store is shared by the tests, so a later one sets the
 * state that it relies on.
 */
import { expect, test, vi } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import { useAppStore } from './AppStore.ts'

/**
 * Only the fields that these tests need, hence the cast.
 */
const document = (id: string, title: string, kind = 'note') =>
  ({ id, title, kind }) as MemorySummary

test('the documents follow the workspace, and stay when they cannot be read', async () => {
  const invoke = vi.fn().mockResolvedValueOnce([document('b', 'Budget'), document('z', 'Anna')])
  vi.stubGlobal('window', { tav: { invoke } })
  const { loadDocuments, applyMemoryChanges } = useAppStore.getState()
  await loadDocuments(true)
  // One batch covers an unknown id, a removal, two additions, a new title, and a second entry for
  // an id added in the same batch.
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
  // `ämter` comes before `Board`, so the order follows the language and not the character codes,
  // which would put it last.
  expect(titles()).toEqual(['ämter', 'Board', 'Board 2', 'Zoë'])
  // The copy is gone again.
  applyMemoryChanges([{ type: 'changed', document: document('d', 'Board') }])
  // One change for `d` in a later batch replaces both entries of that id, leaving three documents.
  expect(titles()).toEqual(['ämter', 'Board', 'Zoë'])

  // The error carries JSON in its message, of which `listFailure` must show only the inner
  // `message`. The three documents stay, and the next load that succeeds clears the failure.
  invoke.mockRejectedValue(new Error('{"code":"internal","message":"The disk is away."}'))
  await loadDocuments()
  expect(titles()).toHaveLength(3)
  expect(useAppStore.getState()).toMatchObject({ loading: false, listFailure: 'The disk is away.' })
  invoke.mockResolvedValue([])
  await loadDocuments()
  expect(useAppStore.getState().listFailure).toBe(null)
})

test('only the projects are listed until a screen needs all documents', async () => {
  // Undoes what the test before has left in the store.
  useAppStore.setState(useAppStore.getInitialState())
  const all = [document('a', 'Anna'), document('b', 'Budget', 'project')]
  // Each call adds a function that answers it, so the test decides the order of the answers; the
  // index is the order of the calls.
  const answers: (() => void)[] = []
  const invoke = vi.fn(
    (_channel: string, { kind }: { kind?: string }) =>
      new Promise((resolve) => {
        answers.push(() => resolve(all.filter((one) => !kind || one.kind === kind)))
      }),
  )
  vi.stubGlobal('window', { tav: { invoke } })
  const { loadDocuments, applyMemoryChanges } = useAppStore.getState()
  const listed = () => useAppStore.getState().documents.map(({ id }) => id)

  const projects = loadDocuments()
  answers[0]!()
  await projects
  applyMemoryChanges([
    { type: 'added', document: document('c', 'Call') },
    { type: 'added', document: document('d', 'Dock', 'project') },
    { type: 'changed', document: document('b', 'Budget', 'note') },
  ])
  // The call is a note and is not taken in; `b` has turned from a project into a note and drops
  // out.
  expect(listed()).toEqual(['d'])

  // The answer about the projects comes last, and must not take the place of all.
  const late = loadDocuments()
  const whole = loadDocuments(true)
  answers[2]!()
  await whole
  answers[1]!()
  await late
  expect(listed()).toEqual(['a', 'b'])
  // A load without the flag must not shrink the list again once all documents are held.
  const again = loadDocuments()
  answers[3]!()
  await again
  expect(listed()).toEqual(['a', 'b'])
})

test('opening a document only makes another list when the document has changed', async () => {
  const listed = memoryDocument('Notes/Lease.md', '# Lease')
  const documents = [memoryDocument('Notes/Budget.md'), listed].map(toMemorySummary)
  const invoke = vi.fn().mockResolvedValue(listed)
  vi.stubGlobal('window', { tav: { invoke } })
  useAppStore.setState({ documents, hasAllDocuments: true })
  await useAppStore.getState().refreshDocument(listed.id)
  // `toBe` compares the array itself: an unchanged document must leave the same one in place, not
  // an equal copy.
  expect(useAppStore.getState().documents).toBe(documents)

  const changed = memoryDocument('Notes/Lease.md', '# A lease')
  invoke.mockResolvedValue(changed)
  await useAppStore.getState().refreshDocument(listed.id)
  // The changed document replaces its old entry and moves ahead of the budget, so the list is also
  // sorted anew.
  expect(useAppStore.getState().documents).toEqual([toMemorySummary(changed), documents[0]])
})
