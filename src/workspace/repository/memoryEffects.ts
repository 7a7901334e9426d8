/*
 * Finds out from the disk how far a series of planned changes got. The effects are grouped by
 * document into chains, each chain is compared with the files present, and the effects that seem
 * applied are then verified one by one. The answer is verified, superseded or uncertain, with the
 * mutations found applied. A storage that can't be reached is thrown as a failure, because it says
 * nothing about the documents.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { throwIfStorageUnavailable } from '../../shared/node/storage/throwIfStorageUnavailable.ts'
import {
  type EffectObservation,
  type EffectReadback,
  type MemoryEffect,
  memoryEffectSchema,
} from '../../shared/records/memoryChanges.ts'
import { type OpenMemory, readDocumentByPath } from './OpenMemory.ts'
import { verifyMutation } from './verifyMutation.ts'

/** What the documents on disk show of the effect. */
export async function inspectEffect(
  memory: OpenMemory,
  { beforePath, afterPath, mutation }: MemoryEffect,
): Promise<EffectObservation> {
  const { documentId, beforeRevision, afterRevision } = mutation
  // A path is read once even when it is both before and after, so both answers rest on the same
  // reading.
  const observed = new Map<string, { id: string; revision: string } | null>()
  for (const path of [beforePath, afterPath])
    if (path !== null && !observed.has(path)) observed.set(path, await observe(memory, path))

  const present = [...observed.values()].some((document) => document !== null)
  const shows = (path: string | null, revision: string | null, otherPath: string | null) => {
    // A null revision stands for no document, so it holds only when neither path has one.
    if (revision === null) return !present
    const document = path === null ? null : observed.get(path)
    // After a move from a.md to b.md, a file at both paths fits neither state, whatever their
    // revisions are.
    const isElsewhere = otherPath !== null && otherPath !== path && observed.get(otherPath) !== null
    return document?.id === documentId && document.revision === revision && !isElsewhere
  }
  return {
    before: shows(beforePath, beforeRevision, afterPath),
    after: shows(afterPath, afterRevision, beforePath),
    present,
  }
}

async function observe(memory: OpenMemory, path: string) {
  try {
    const { id, revision } = await readDocumentByPath(memory, path)
    return { id, revision }
  } catch (failure) {
    // A missing document is an answer here; other failures are passed on.
    if (failure instanceof ProductError && failure.code === 'not-found') return null
    throwIfStorageUnavailable(failure)
    throw failure
  }
}

/** Whether the effects were applied and their documents still show the last of them. */
export async function readbackEffects(
  memory: OpenMemory,
  effects: MemoryEffect[],
): Promise<EffectReadback> {
  // Shared by every result, so chains examined before an early return still report their applied
  // mutations.
  const appliedMutationIds: string[] = []
  const result = (status: EffectReadback['status']) => ({ status, appliedMutationIds })
  try {
    let status: EffectReadback['status'] = 'verified'
    for (const chain of chainsByDocument(memoryEffectSchema.array().parse(effects))) {
      if (!isUnbroken(chain)) return result('superseded')
      const state = await examine(memory, chain)
      if (state.status === 'uncertain') return result('uncertain')
      if (state.status === 'changed') status = 'superseded'
      // A committed effect whose document shows the earlier state was taken back since. The loop
      // goes on, because a later chain may still add mutations or turn the result to uncertain.
      if (state.status === 'before' && chain.some(({ phase }) => phase === 'committed'))
        status = 'superseded'
      appliedMutationIds.push(...state.applied.map(({ mutation }) => mutation.mutationId))
    }
    return result(status)
  } catch (failure) {
    throwIfStorageUnavailable(failure)
    return result('uncertain')
  }
}

interface ChainState {
  status: 'before' | 'applied' | 'changed' | 'uncertain'
  applied: MemoryEffect[]
}

/** How far the effects of one document, one after the other, were applied. */
async function examine(memory: OpenMemory, chain: MemoryEffect[]): Promise<ChainState> {
  const observations: EffectObservation[] = []
  for (const effect of chain) observations.push(await inspectEffect(memory, effect))
  if (observations[0]!.before) return { status: 'before', applied: [] }
  // With revisions r1 to r2, r2 to r3 and r3 to r4, a file at r3 matches the end of the second
  // effect. The index is 1, and the first two count as applied.
  const last = observations.findLastIndex(({ after }) => after)
  if (last === -1) {
    const isPresent = observations.some(({ present }) => present)
    return { status: isPresent ? 'changed' : 'uncertain', applied: [] }
  }
  const applied = chain.slice(0, last + 1)
  for (const effect of applied) {
    // The file can show only the end of the last applied effect, so the earlier ones are verified
    // without comparing them with it.
    const verifyCurrent = effect === applied.at(-1)
    const verdict = await verifyMutation(memory, effect.mutation, { verifyCurrent })
    if (verdict !== 'verified') return { status: 'uncertain', applied: [] }
  }
  return { status: 'applied', applied }
}

function chainsByDocument(effects: MemoryEffect[]) {
  const chains = new Map<string, MemoryEffect[]>()
  for (const effect of effects) {
    const { documentId } = effect.mutation
    chains.set(documentId, [...(chains.get(documentId) ?? []), effect])
  }
  return [...chains.values()]
}

/** Whether each effect begins where the one before it ended. */
function isUnbroken(chain: MemoryEffect[]) {
  // Leaving out the first effect shifts the index by one, so chain[index] is the one before. A
  // chain of one effect is unbroken.
  return chain.slice(1).every((effect, index) => {
    const previous = chain[index]!
    return (
      effect.mutation.beforeRevision === previous.mutation.afterRevision &&
      effect.beforePath === previous.afterPath
    )
  })
}
