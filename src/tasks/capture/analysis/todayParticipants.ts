/*
 * Collects the people the user deals with today from the batch answers and hands them to the
 * participant index as a replacement for the day. Answers of earlier batches are read back from
 * storage, followed by the result at hand. The people pass through a staging step under a key for
 * workspace, day, authority and profile, which also lets a later turn restore them.
 */
import { localDateOfInstant } from '../../../shared/records/calendar.ts'
import type { DailyParticipant } from '../../DailyParticipantIndex.ts'
import type { CapturePass } from '../CapturePass.ts'
import {
  type CaptureObservation,
  type CaptureResult,
  captureResultSchema,
} from '../captureRecords.ts'
import { participantQuoted, quotedWords, timestampMatches } from '../observations.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import { stageDailyParticipants } from '../staging/stageDailyParticipants.ts'
import { SavedAnswer } from './analyseBatch.ts'
import type { EvidenceBatch } from './EvidenceBatch.ts'

/** Under which the people of today are saved. */
export function participantsKey(pass: CapturePass) {
  const { needs, localDate, authority, request } = pass
  const named = ['capture-daily-participants-1', needs.workspaceId, localDate, authority]
  // An absent profile is written as null, so it keeps its place in the digest.
  return jsonDigest([...named, request.profile ?? null])
}

/** Tells the task lists whom the user meets today: those of this batch, and of all before it. */
export async function replaceParticipants(
  pass: CapturePass,
  batch: EvidenceBatch,
  result: CaptureResult,
) {
  // A list of targets counts even when it is empty; without one, at least one discovery target is
  // needed to inherit.
  const { sourceTargets, sourceDiscoveryTargets = [] } = pass.execution
  // Whoever reads one account again has seen nobody of the others.
  const inherit = Array.isArray(sourceTargets) || sourceDiscoveryTargets.length > 0
  await replaceFrom(pass, inherit, batchesOf(pass, batch, result))
}

/** Those that the turn before has saved. */
export function restoreParticipants(pass: CapturePass) {
  // Inherits and adds no batches, so what was staged under the key is the sole source.
  return replaceFrom(pass, true, noBatches())
}

async function replaceFrom(
  pass: CapturePass,
  inherit: boolean,
  batches: AsyncIterable<DailyParticipant[]>,
) {
  const { needs, localDate, signal, execution } = pass
  const assertCurrent = () => pass.assertCurrent()
  // Stages are passed along just when the run has a commit guard as well.
  const staged = stageDailyParticipants({
    key: participantsKey(pass),
    inherit,
    batches,
    signal,
    assertCurrent,
    ...(execution.commitGuard && pass.stages && { stages: pass.stages }),
  })
  await needs.participants.replaceFromBatches(localDate, staged, assertCurrent)
}

async function* noBatches(): AsyncGenerator<DailyParticipant[]> {}

async function* batchesOf(pass: CapturePass, batch: EvidenceBatch, result: CaptureResult) {
  const saved = new SavedAnswer(pass, batch)
  // For batch 2 this yields the people of batches 0 and 1 before its own.
  for (let index = 0; index < batch.index; index++) {
    await pass.assertCurrent()
    // A missing, unreadable or invalid answer gives undefined here, and its batch is skipped
    // without stopping the others.
    const earlier = captureResultSchema.safeParse(await saved.read(index)).data
    // Checked against the fragments of all batches, since this batch's observations need not
    // contain the quotes of an earlier one.
    if (earlier) yield peopleOfToday(pass, earlier, batch.fragments)
  }
  yield peopleOfToday(pass, result, batch.observations)
}

function peopleOfToday(
  { needs, localDate }: CapturePass,
  { todayParticipants }: CaptureResult,
  observations: readonly CaptureObservation[],
): DailyParticipant[] {
  // The day is judged in the user's time zone: 23:30 UTC on 6 March is already 7 March in Berlin.
  // The quote must also name the participant and occur in an observation with a matching
  // timestamp. Somebody quoted twice appears twice in the list.
  const timezone = needs.timezone()
  return todayParticipants
    .filter(
      (participant) =>
        localDateOfInstant(participant.sourceOccurredAt, timezone) === localDate &&
        participantQuoted(participant) &&
        observations.some(
          (one) =>
            quotedWords(participant.quote, one) &&
            timestampMatches(participant.sourceOccurredAt, one, participant.quote),
        ),
    )
    .map(({ email, name }) => ({ email, name }))
}
