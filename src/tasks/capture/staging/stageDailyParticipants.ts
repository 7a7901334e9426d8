/*
 * Merges the participants that arrive in batches, drops exact repeats, saves the result under the
 * request's key and yields it from the saved records in lists of at most 32. Without a stage store
 * the batches pass straight through, neither parsed nor joined. With one, nothing is yielded
 * before the last batch has been read and the set is saved, since old and new people meet in one
 * map first.
 */
import * as z from 'zod'
import type { StageStore } from '../../../runtime/stages/SavedGeneration.ts'
import type { LongWork } from '../../../shared/node/LongWork.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import type { DailyParticipant } from '../../DailyParticipantIndex.ts'
import { CooperativeSerializer, type CurrencyCheck } from './CooperativeSerializer.ts'
import {
  SourceRecordSnapshotStore,
  SourceRecordsUnverifiedError,
} from './SourceRecordSnapshotStore.ts'
import { savingStage } from './stageFailure.ts'

const metadata = 'capture-daily-participants-1'
const peopleOfList = 32

const participantSchema = z.strictObject({
  email: z.string().max(320).nullable(),
  name: z.string().max(320).nullable(),
})

interface Request {
  key: string
  /** Adds to those that are saved already. */
  inherit: boolean
  batches: AsyncIterable<DailyParticipant[]>
  /** Without it, nothing is saved. */
  stages?: StageStore
  signal: AbortSignal
  assertCurrent: CurrencyCheck
  work?: Pick<LongWork, 'pause'>
}

/** Joins whom the batches of a day name, so that a later batch adds to them. Gives all of them. */
export async function* stageDailyParticipants(
  request: Request,
): AsyncGenerator<DailyParticipant[]> {
  const { key, inherit, batches, stages, assertCurrent, signal, work } = request
  if (!stages) return yield* batches
  const snapshots = new SourceRecordSnapshotStore({ stages, signal, assertCurrent, work })
  const serializer = new CooperativeSerializer(assertCurrent, work)
  // Keyed by the hash of the parsed JSON: an exact repeat falls on its own entry, while the same
  // email under another name is a second person.
  const people = new Map<string, string>()
  const add = async (participant: unknown) => {
    const text = JSON.stringify(participantSchema.parse(participant))
    people.set(sha256Hex(text), text)
    await serializer.checkpoint(Buffer.byteLength(text))
  }

  for (const participant of inherit ? await readSaved(snapshots, key) : []) await add(participant)
  for await (const batch of batches) {
    await assertCurrent()
    for (const participant of batch) await add(participant)
  }
  const records = [...people].map(([id, value]) => ({ id, value }))
  // This puts the whole map in place of what the key held, so inherited people stay only because
  // they were added first.
  const reference = await savingStage(() => snapshots.replace({ key, metadata, records }))
  let list: DailyParticipant[] = []
  for await (const { value } of snapshots.records(reference)) {
    list.push(participantSchema.parse(JSON.parse(value)))
    // With 70 people, two lists of 32 leave here and the last 6 follow after the loop.
    if (list.length < peopleOfList) continue
    yield list
    list = []
  }
  if (list.length > 0) yield list
  await assertCurrent()
}

/** None, when they can't be read: the next pass finds them again. */
async function readSaved(snapshots: SourceRecordSnapshotStore, key: string) {
  try {
    const head = await snapshots.read(key)
    if (head?.metadata !== metadata) return []
    const saved: DailyParticipant[] = []
    for await (const { value } of snapshots.records(head.reference)) {
      const participant = participantSchema.safeParse(parseJson(value)).data
      if (!participant) throw new SourceRecordsUnverifiedError()
      saved.push(participant)
    }
    return saved
  } catch (failure) {
    // Only records that fail verification are removed and count as none. Any other failure reaches
    // the caller and leaves them saved.
    if (!(failure instanceof SourceRecordsUnverifiedError)) throw failure
    await snapshots.remove(key)
    return []
  }
}
