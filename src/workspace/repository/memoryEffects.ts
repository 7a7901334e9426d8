import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { throwIfStorageUnavailable } from '../../shared/node/storage/throwIfStorageUnavailable.ts'
import {
  type EffectObservation,
  type EffectReadback,
  type EffectRollback,
  type MemoryEffect,
  type MutationJournal,
  memoryEffectSchema,
} from '../../shared/records/memoryChanges.ts'
import { assertPathIsFree } from './documentPlaces.ts'
import { assertMutationScopeCurrent, withMutationJournal } from './mutationScope.ts'
import { type OpenMemory, readDocumentByPath } from './OpenMemory.ts'
import { undo } from './undo.ts'
import { retainedTrashContent, type VerificationOptions, verifyMutation } from './verifyMutation.ts'
import { writeTextFile } from './writeTextFile.ts'

/** The caller's check that its routine work is still current. */
type Check = () => void | Promise<void>

export interface RollbackOptions {
  signal?: AbortSignal
  assertCurrent?: Check
  /** Hears of the changes that undo the effects. */
  journal?: MutationJournal
}

type Status = EffectReadback['status']

/** What a document shows of its effects: "before", or the revision after the last applied one. */
type Finding = [documentId: string, state: string | null]

/** What the documents on disk show of each effect. */
export async function inspectEffects(
  memory: OpenMemory,
  effects: MemoryEffect[],
  assertCurrent?: Check,
) {
  const known = memoryEffectSchema.array().max(64).parse(effects)
  await assertCurrent?.()
  const observations: EffectObservation[] = []
  for (const effect of known) observations.push(await inspectEffect(memory, effect))
  await assertCurrent?.()
  return observations
}

async function inspectEffect(
  memory: OpenMemory,
  { beforePath, afterPath, mutation }: MemoryEffect,
): Promise<EffectObservation> {
  const { documentId, beforeRevision, afterRevision } = mutation
  const observed = new Map<string, { id: string; revision: string } | null>()
  for (const path of [beforePath, afterPath])
    if (path !== null && !observed.has(path)) observed.set(path, await observe(memory, path))

  const present = [...observed.values()].some((document) => document !== null)
  const shows = (path: string | null, revision: string | null, otherPath: string | null) => {
    if (revision === null) return !present
    const document = path === null ? null : observed.get(path)
    const isElsewhere = otherPath !== null && otherPath !== path && observed.get(otherPath) !== null
    return document?.id === documentId && document.revision === revision && !isElsewhere
  }
  return {
    before: shows(beforePath, beforeRevision, afterPath),
    after: shows(afterPath, afterRevision, beforePath),
    present,
    evidenceRevision: evidence([documentId, [...observed]]),
  }
}

async function observe(memory: OpenMemory, path: string) {
  try {
    const { id, revision } = await readDocumentByPath(memory, path)
    return { id, revision }
  } catch (failure) {
    if (failure instanceof ProductError && failure.code === 'not-found') return null
    throwIfStorageUnavailable(failure)
    throw failure
  }
}

/** Whether the effects were applied and their documents still show the last of them. */
export async function readbackEffects(
  memory: OpenMemory,
  effects: MemoryEffect[],
  assertCurrent?: Check,
): Promise<EffectReadback> {
  let known = effects
  const findings: Finding[] = []
  const appliedMutationIds: string[] = []
  const result = (status: Status) => ({
    status,
    evidenceRevision: evidence([known, findings, appliedMutationIds, status]),
    appliedMutationIds,
  })
  try {
    known = memoryEffectSchema.array().parse(effects)
    await assertCurrent?.()
    let status: Status = 'verified'
    for (const chain of chainsByDocument(known)) {
      if (!isUnbroken(chain)) return result('superseded')
      const { documentId } = chain[0]!.mutation
      const state = await examine(memory, chain, {})
      if (state.status === 'uncertain') return result('uncertain')
      if (state.status === 'changed') status = 'superseded'
      if (state.status === 'before') {
        if (chain.some(({ phase }) => phase === 'committed')) status = 'superseded'
        findings.push([documentId, 'before'])
      }
      if (state.status !== 'applied') continue
      appliedMutationIds.push(...state.applied.map(({ mutation }) => mutation.mutationId))
      findings.push([documentId, state.applied.at(-1)!.mutation.afterRevision])
    }
    await assertCurrent?.()
    return result(status)
  } catch (failure) {
    throwIfStorageUnavailable(failure)
    return result('uncertain')
  }
}

/** Undoes what was applied of the effects, newest first, when nothing else changed since. */
export async function rollbackEffects(
  memory: OpenMemory,
  effects: MemoryEffect[],
  { signal, assertCurrent, journal }: RollbackOptions = {},
): Promise<EffectRollback> {
  let known = effects
  const findings: Finding[] = []
  const rollbackMutations: MemoryMutation[] = []
  const result = (status: EffectRollback['status']) => ({
    status,
    evidenceRevision: evidence([known, findings, rollbackMutations, status]),
    rollbackMutations,
  })
  let hasBegun = false
  try {
    known = memoryEffectSchema.array().parse(effects)
    const chains = chainsByDocument(known)
    const applied = new Set<MemoryEffect>()
    for (const chain of chains) {
      signal?.throwIfAborted()
      if (!isUnbroken(chain)) return result('superseded')
      const { documentId } = chain[0]!.mutation
      const state = await examine(memory, chain, { verifyUndo: true })
      if (state.status === 'uncertain') return result('uncertain')
      if (state.status === 'changed') return result('superseded')
      if (state.status === 'before') findings.push([documentId, 'before'])
      else {
        for (const effect of state.applied) applied.add(effect)
        findings.push([documentId, state.applied.at(-1)!.mutation.afterRevision])
      }
    }
    const undoJournal = journal ?? {
      prepare: async () => assertCurrent?.(),
      committed: () => {},
      assertCurrent,
    }
    for (const effect of known.filter((effect) => applied.has(effect)).reverse()) {
      signal?.throwIfAborted()
      await assertCurrent?.()
      hasBegun = true
      const undone = await withMutationJournal(undoJournal, () => undoEffect(memory, effect))
      rollbackMutations.push(undone)
    }
    for (const [first] of chains)
      if (!(await inspectEffect(memory, first!)).before) return result('uncertain')
    return result('rolled-back')
  } catch (failure) {
    if (signal?.aborted) throw failure
    if (!hasBegun) throwIfStorageUnavailable(failure)
    return result('uncertain')
  }
}

interface ChainState {
  status: 'before' | 'applied' | 'changed' | 'uncertain'
  applied: MemoryEffect[]
}

/** How far the effects of one document, one after the other, were applied. */
async function examine(
  memory: OpenMemory,
  chain: MemoryEffect[],
  options: VerificationOptions,
): Promise<ChainState> {
  const observations: EffectObservation[] = []
  for (const effect of chain) observations.push(await inspectEffect(memory, effect))
  if (observations[0]!.before) return { status: 'before', applied: [] }
  const last = observations.findLastIndex(({ after }) => after)
  if (last === -1) {
    const isPresent = observations.some(({ present }) => present)
    return { status: isPresent ? 'changed' : 'uncertain', applied: [] }
  }
  const applied = chain.slice(0, last + 1)
  for (const { mutation } of applied) {
    const verdict = await verifyMutation(memory, mutation, options)
    if (verdict !== 'verified') return { status: 'uncertain', applied: [] }
  }
  const current = { ...options, verifyCurrent: true }
  const verdict = await verifyMutation(memory, applied.at(-1)!.mutation, current)
  return verdict === 'verified'
    ? { status: 'applied', applied }
    : { status: 'uncertain', applied: [] }
}

async function undoEffect(memory: OpenMemory, { operation, mutation }: MemoryEffect) {
  const { undoToken } = mutation
  const withoutEvidence = () => {
    const message = 'The original Undo evidence is unavailable.'
    return new ProductError('uncertain-outcome', message)
  }
  if (undoToken === null) throw withoutEvidence()
  try {
    return await undo(memory, undoToken)
  } catch (failure) {
    // A trashed document that was restored, and whose path is free again, can be made anew.
    const isGone = failure instanceof ProductError && failure.code === 'not-found'
    const options = { verifyCurrent: true, verifyUndo: true }
    if (!isGone || operation !== 'trash') throw failure
    if ((await verifyMutation(memory, mutation, options)) !== 'verified') throw failure
  }
  const record = await memory.history.find(undoToken)
  const text = record && (await retainedTrashContent(memory, record))
  if (!record?.beforePath || text === undefined) throw withoutEvidence()
  return recreate(memory, record.documentId, record.beforePath, text)
}

async function recreate(memory: OpenMemory, documentId: string, path: string, text: string) {
  const { folder, history, index } = memory
  const prepared = await history.prepare({
    documentId,
    operation: 'create',
    beforePath: null,
    afterPath: path,
    beforeRevision: null,
    afterRevision: sha256Hex(text),
  })
  const file = await folder.locate(path)
  await mkdir(dirname(file), { recursive: true })
  await writeTextFile(file, text, {
    beforeReplacing: async () => {
      await assertPathIsFree(memory, path, 'The original path is occupied')
      await assertMutationScopeCurrent()
    },
  })
  const mutation = await history.confirm(prepared)
  await index.refreshSaved([path])
  return mutation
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
  return chain.slice(1).every((effect, index) => {
    const previous = chain[index]!
    return (
      effect.mutation.beforeRevision === previous.mutation.afterRevision &&
      effect.beforePath === previous.afterPath
    )
  })
}

function evidence(value: unknown) {
  return sha256Hex(JSON.stringify(value))
}
