/*
 * Settles whether a work that lost its access may go on, and keeps the answer in the supervision
 * store. The incident carries the claim and the verdict, which then moves the episode and the
 * work. A fresh check takes three commits in order: claim the incident, record the verdict under
 * that claim, apply it to work and episode. Every commit names the revisions it was based on, so a
 * concurrent change makes it fail instead of being overwritten. A verdict already recorded for the
 * same access revision goes straight to the last step.
 */
import type { DependencyIncident } from '../../shared/node/supervision/dependencyIncident.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { isStillWaiting } from '../../shared/recoveryDelays.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { untilCommitted } from '../untilCommitted.ts'
import { checkUnderLease, leaseMs } from './checkUnderLease.ts'
import { incidentOf, isSettled, type RecoveryBooks, withEscalation } from './RecoveryBooks.ts'

/**
 * `checkUnderLease` needs the clock's timer, while `RecoveryBooks` promises just `now`.
 */
type Books = RecoveryBooks & { clock: SystemClock }

interface Subject {
  work: WorkRecord
  episode: RecoveryEpisode
  incident: DependencyIncident
}

/**
 * Finds out whether the user has given back the access that a work needs, once for each
 * `accessRevision`: while the user changes nothing, nobody is asked again. Answers whether the work
 * may go on.
 */
export async function checkAccess(
  books: Books,
  episodeId: string,
  check: (signal: AbortSignal) => Promise<boolean>,
  accessRevision = 'initial',
) {
  const { store, clock } = books
  const subject = await readSubject(books, episodeId)
  if (!subject) return false
  const { work, episode, incident } = subject
  // A claim that never got its verdict leaves `authorizationChecked` false, so after its lease has
  // run out the next call asks again.
  if (incident.authorizationChecked && incident.authorizationRevision === accessRevision) {
    return applyVerdict(books, subject)
  }

  // The lease name contains the new revision: episode `w1:2` with an incident at revision 7 claims
  // `w1:2:8`. A later claim by the same episode thus gets another name.
  const revision = incident.revision + 1
  const authorizationLease = `${episodeId}:${revision}`
  // Work and episode are not written here, yet their revisions are expected too: the claim fails
  // if either has changed since it was read.
  const isClaimed = await store.commitSupervision({
    incident: {
      ...incident,
      revision,
      authorizationChecked: false,
      authorizationPassed: false,
      authorizationRevision: accessRevision,
      authorizationLease,
      probeLeaseUntil: new Date(clock.now().getTime() + leaseMs).toISOString(),
    },
    expectedRevisions: {
      [`incident:${incident.id}`]: incident.revision,
      [`work:${work.id}`]: work.revision,
      [`episode:${episode.id}`]: episode.revision,
    },
  })
  if (!isClaimed) return false
  // An error or a timeout arrives here as false and is recorded like a refusal. The check ends
  // within 45 of the lease's 60 seconds, which leaves time to record.
  const isPassed = await checkUnderLease(clock, check)
  const isRecorded = await untilCommitted(async () => {
    // Read anew, because the incident may have changed while the check ran. Another lease name
    // means that somebody else has claimed it since, and this verdict must not replace theirs.
    const current = await store.readSupervision('incident', incident.id)
    if (!current || isSettled(current) || current.authorizationLease !== authorizationLease) {
      return 'taken over'
    }
    const isSaved = await store.commitSupervision({
      incident: withVerdict(current, isPassed, clock.now()),
      expectedRevisions: { [`incident:${incident.id}`]: current.revision },
    })
    return isSaved && 'recorded'
  })
  if (isRecorded !== 'recorded') return false
  // The revisions in `subject` are outdated by now, and work or episode may have ended during the
  // check, so all three records are read again before the verdict is applied.
  const checked = await readSubject(books, episodeId)
  return checked !== undefined && applyVerdict(books, checked)
}

/**
 * Gives the three records only while they belong together and nobody holds the incident; in every
 * other case undefined, which `checkAccess` answers with false.
 */
async function readSubject(books: Books, episodeId: string): Promise<Subject | undefined> {
  const { store, clock } = books
  const episode = await store.readSupervision('episode', episodeId)
  const work = episode && (await store.readSupervision('work', episode.workId))
  const incident = episode && (await incidentOf(books, episode))
  if (!work || !incident || isSettled(incident) || !canGoOn(work)) return undefined
  const isOpen = episode.state !== 'resolved' && episode.state !== 'cancelled'
  // `giveWorkUp` and the like raise the work's generation, which leaves an episode of the former
  // one without effect.
  const isSame = episode.generation === work.generation && episode.state !== 'reconcile'
  const isHeld = isStillWaiting(incident.probeLeaseUntil, clock.now())
  return isOpen && isSame && !isHeld ? { work, episode, incident } : undefined
}

/**
 * Also frees the lease, so that the next `readSubject` doesn't take the incident for held. A pass
 * clears what was told and acknowledged, while a refusal sets the escalation and keeps those
 * marks.
 */
function withVerdict(
  incident: DependencyIncident,
  isPassed: boolean,
  now: Date,
): DependencyIncident {
  return {
    ...incident,
    revision: incident.revision + 1,
    authorizationChecked: true,
    authorizationPassed: isPassed,
    authorizationObservedAt: now.toISOString(),
    authorizationLease: null,
    probeLeaseUntil: null,
    state: isPassed ? 'recovering' : 'open',
    ...withEscalation(isPassed ? 'none' : 'authorization'),
  }
}

/** Lets the work go on, or wait for the user, as the check of its incident has found. */
async function applyVerdict({ store, clock }: Books, { work, episode, incident }: Subject) {
  const { authorizationPassed: isPassed, authorizationRevision } = incident
  const state = isPassed ? 'recovering' : 'authorization'
  const authorization = isPassed ? (authorizationRevision ?? 'initial') : ''
  // A repeated call writes nothing. After a pass the work must also carry the same access
  // revision, so a pass for a newer revision is still applied to an episode that is already
  // `recovering`.
  const isApplied =
    episode.state === state && (!isPassed || work.expectedRevisions.authorization === authorization)
  if (isApplied) return isPassed
  // After a refusal this is false, whose spread adds nothing, so `nextEligibleAt` keeps its value
  // in both records.
  const eligible = isPassed && { nextEligibleAt: clock.now().toISOString() }
  const isSaved = await store.commitSupervision({
    work: {
      ...work,
      ...eligible,
      revision: work.revision + 1,
      state: 'waiting',
      expectedRevisions: { ...work.expectedRevisions, authorization },
    },
    episode: { ...episode, ...eligible, revision: episode.revision + 1, state },
    expectedRevisions: {
      [`work:${work.id}`]: work.revision,
      [`episode:${episode.id}`]: episode.revision,
      [`incident:${incident.id}`]: incident.revision,
    },
  })
  // A pass whose commit fails answers false as well. Its verdict stays on the incident, so a later
  // call with the same access revision can apply it without another check.
  return isSaved && isPassed
}
