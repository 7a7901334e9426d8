/*
 * Admits the routines of a run before a turn works on them: it settles the profile, takes the
 * works already stored for the occurrence or builds new ones, and stamps them with the present
 * turn. Works that a retry makes good are read as well and go to the store in the same call.
 * Nothing is stored before that last call, so a failure on the way admits nothing.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type WorkRecord, workRecordSchema } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { changesMemory, type RoutineId } from '../../shared/records/routines.ts'
import { type RunProfile, runProfileSchema } from '../../shared/records/runProfiles.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { rootWorks, sameAccount } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

/** Gives each routine of a run its work record, or takes over those of the turn before. */
export async function admitWorks(
  context: TurnContext,
  run: RoutineOccurrence,
  admittedProfile?: RunProfile,
) {
  const { store, scopes, verifier } = context
  scopes.assertCurrent()
  // The profile that the run asks for wins; the admitted one only fills in when the run names
  // none, and null stays for a run without either.
  const profile = runProfileSchema.nullable().parse(run.requestedProfile ?? admittedProfile ?? null)
  if (admittedProfile && profile && !sameAccount(admittedProfile, profile)) {
    throw new ProductError('cancelled', 'The selected provider or account has changed.')
  }
  // New works are built only when the occurrence has no root work at all. Otherwise the stored
  // ones go on with their ids, generations and checkpoints.
  const present = rootWorks(await store.workForOccurrence(run.workspaceId, run.occurrenceId))
  const works = present.length
    ? present
    : run.routineIds.map((routineId) => newWork(context, run, routineId, profile))
  const recovered = await readRecovered(context, run)
  // Optional keys are left out rather than set to undefined, because Object.assign would copy an
  // undefined over what an earlier turn saved.
  const turn = {
    dispatchTurn: run.dispatch?.turn ?? 0,
    ...(scopes.present && { executionToken: scopes.present.token }),
    ...(recovered.length && {
      recoveryGenerations: Object.fromEntries(
        recovered.map(({ id, generation }) => [id, generation]),
      ),
    }),
  }
  for (const work of works) {
    Object.assign(work.checkpoint, turn)
    // The capture describes the time before the work, so it is taken once. A later turn finds
    // outputCaptured set and keeps the first capture; a new one would already contain the work's
    // own changes.
    if (!verifier || work.checkpoint.outputCaptured) continue
    Object.assign(work.expectedRevisions, await verifier.capture(work))
    work.checkpoint.outputCaptured = true
  }
  // The reads and captures above take time, in which the turn may have ended.
  scopes.assertCurrent()
  await store.admitWork(run, [...works, ...recovered])
}

/**
 * The id is a hash of the run, routine, profile and source scope, so building the same work twice
 * gives the same id, while two routines of one run get different ones.
 */
function newWork(
  { clock, buildVersion }: TurnContext,
  run: RoutineOccurrence,
  routineId: RoutineId,
  profile: RunProfile | null,
): WorkRecord {
  const { workspaceId, occurrenceId, historyRange, targetIds, sourceRevision, generation } = run
  // Without a profile all three defaults apply and no runtime preparation is marked. A connection
  // with an empty account scope is marked as pending.
  const { providerId = 'workspace', connectionId = '', accountScope = '' } = profile ?? {}
  const sourceScope = JSON.stringify([accessScopeKey(run), historyRange, targetIds])
  const identity = [workspaceId, occurrenceId, routineId, profile, sourceScope]
  const isJournaled = changesMemory(routineId)
  return workRecordSchema.parse({
    id: sha256Hex(JSON.stringify(identity)),
    workspaceId,
    routineId,
    providerId,
    accountKey: null,
    sourceScope,
    generation: generation ?? 0,
    revision: 0,
    stage: 'acquisition',
    state: 'active',
    effect: isJournaled ? 'reversible-local' : 'read-only',
    checkpoint: {
      occurrenceId,
      ...(connectionId && !accountScope && { runtimePreparation: 'pending' }),
      ...(run.retry && { reliabilityAttempt: true }),
      ...(sourceRevision && { sourceRevision }),
    },
    expectedRevisions: {
      // Empty while the account is not known yet: that is not another account than the next one.
      runtimeAccount: accountScope,
      runtimeConnection: connectionId,
      policy: run.policyVersion,
      build: buildVersion,
      ...(sourceRevision && { sourceEvidence: sourceRevision }),
      ...(isJournaled && { memoryJournal: '1' }),
    },
    admittedAt: clock.now().toISOString(),
    nextEligibleAt: new Date(run.scheduledFor).toISOString(),
    deadlineAt: run.demand?.deadlineAt ?? null,
  })
}

/** The works of earlier runs that a retry makes good. */
async function readRecovered({ store }: TurnContext, { retry }: RoutineOccurrence) {
  const workIds = retry?.supervision?.workIds ?? []
  const works = await Promise.all(workIds.map((id) => store.readSupervision('work', id)))
  // One missing work fails the whole admission, so a retry never goes on with only part of what it
  // has to make good.
  return works.map((work) => work ?? unavailable())
}

function unavailable(): never {
  throw new ProductError('cancelled', 'Routine admission is no longer available.')
}
