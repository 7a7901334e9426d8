import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

/**
 * Whether changes of memory were made, as their history proves. They are `superseded` once nothing of
 * them is left in the documents: a document that the user has edited makes the others no less done.
 */
export async function verifyChanges(
  memory: Pick<MemoryRepository, 'verifyMutation'>,
  mutations: MemoryMutation[],
) {
  const latest = new Map(mutations.map((mutation) => [mutation.documentId, mutation]))
  let isAnyCurrent = mutations.length === 0
  for (const mutation of mutations) {
    const verifyCurrent = latest.get(mutation.documentId) === mutation
    const verdict = await memory.verifyMutation(mutation, { verifyCurrent })
    if (verdict === 'uncertain') return 'uncertain-effects'
    isAnyCurrent ||= verifyCurrent && verdict === 'verified'
  }
  return isAnyCurrent ? 'verified' : 'superseded'
}
