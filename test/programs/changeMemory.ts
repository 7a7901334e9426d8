/*
 * Picks at random among the changes that are possible at the moment, runs one, and goes on until
 * the process is killed. Each entry of `changes` first chooses its documents and returns their ids
 * with a function that does the work, so the ids can be sent to the parent before anything is
 * written. The tokens of finished changes are kept in `latest`, from which a later round may undo
 * one.
 */
import { createHash, randomInt, randomUUID } from 'node:crypto'
import type { IndexedDocument, MemoryMutation } from '../../src/shared/memory/memoryDocument.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'

// A child process for the tests of memory: makes changes of every kind, one after the other and
// without end. Says before each which documents it concerns, and afterwards what came of it.
const [root = '', turns] = process.argv.slice(2)
const memory = new MemoryRepository({ writes: new WorkspaceWriteCoordinator(30_000, turns) })
await memory.open(root)

/** Ends with its own digest, so that any part of it alone is noticed. */
function someText() {
  // The upper bound of `randomInt` is exclusive, so a text has 1 to 1999 words.
  const words = Array.from({ length: randomInt(1, 2000) }, () => randomUUID()).join(' ')
  return `${words} ${createHash('md5').update(words).digest('hex')}`
}

/** The token of each document's latest change. */
const latest = new Map<string, string>()

const changes: (() => [ids: string[], change: () => Promise<MemoryMutation | MemoryMutation[]>])[] =
  [
    () => {
      const documentId = randomUUID()
      const kind = pick(['note', 'person', 'meeting'] as const)
      const frontmatter = kind === 'meeting' ? { finalized: true } : {}
      const request = { kind, documentId, title: `About ${documentId}`, frontmatter }
      return [[documentId, 'journal'], () => memory.create({ ...request, markdown: someText() })]
    },
    () => withOne(({ id, revision }) => memory.append(id, someText(), revision)),
    () =>
      withOne(({ id, revision }) =>
        memory.patch({ documentId: id, expectedRevision: revision, markdown: someText() }),
      ),
    () => withOne(({ id, revision }) => memory.move(id, `Notes/${randomUUID()}.md`, revision)),
    () => withOne(({ id, revision }) => memory.trash(id, revision)),
    () => {
      const [id, token] = pick([...latest])
      return [[id], () => memory.undo(token)]
    },
    () => {
      const documents = ordinary().slice(0, 3)
      const items = documents.map(({ id, revision }) => ({
        documentId: id,
        expectedRevision: revision,
        markdown: someText(),
      }))
      return [documents.map(({ id }) => id), () => memory.patchBatch(items)]
    },
  ]

for (;;) {
  const { length } = ordinary()
  // Matches `changes` by position, so both lists must keep the same order. With three ordinary
  // documents and no token yet, creating, appending, patching, moving and the batch are possible,
  // but not trash (needs six) or undo.
  const isPossible = [true, length, length, length, length > 5, latest.size, length > 2]
  const [ids, change] = pick(changes.filter((_, index) => isPossible[index]))()
  process.send?.({ ids })
  const mutations = [await change()].flat()
  process.send?.({ mutations })
  // An undo returns a mutation too, so its token replaces the earlier one of that document.
  for (const { documentId, mutationId } of mutations) latest.set(documentId, mutationId)
}

function ordinary() {
  const isOwn = ({ kind, path }: IndexedDocument) =>
    (kind === 'note' && path !== 'Now.md') || kind === 'person'
  return memory.snapshot().filter(isOwn)
}

function withOne(
  change: (document: IndexedDocument) => Promise<MemoryMutation>,
): [string[], () => Promise<MemoryMutation>] {
  // The revision is the one seen at this moment; the change carries it along as the expected one.
  const document = pick(ordinary())
  return [[document.id], () => change(document)]
}

function pick<T>(items: readonly T[]) {
  // An empty list makes `randomInt` throw, which is why `isPossible` filters first.
  return items[randomInt(items.length)]!
}
