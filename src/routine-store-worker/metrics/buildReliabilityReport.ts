/*
 * Reports what share of the resolved recovery episodes needed no help from the user, as things
 * stood at the end of a range. Episodes are first reduced to the newest revision of each identity,
 * then sifted; the order of the checks decides which count an episode falls under. What is left
 * becomes `eligible`, from which both breakdowns are made, so they agree with the totals. Gaps in
 * knowledge leave the target undecided.
 */
import type { ReliabilityQuery } from '../../shared/node/routineStore/operatingMetrics.ts'
import {
  type OperatingReport,
  type ReliabilityReport,
  reliabilityReportSchema,
} from '../../shared/node/routineStore/reliabilityReport.ts'
import type {
  EpisodeMeasurement,
  RecoveryEpisode,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { recoveryStrategySchema } from '../../shared/records/routineOccurrence.ts'
import { isGivenUp, isVerified } from './measureDelivery.ts'

interface MeasuredEpisode {
  episode: RecoveryEpisode
  work: WorkRecord
}
type Measured = MeasuredEpisode & { measurement: EpisodeMeasurement; isResolved: boolean }

const targetRate = 0.99

/** How many recoveries of a time ended well without the user. */
export function buildReliabilityReport(
  { from, to }: ReliabilityQuery,
  pairs: MeasuredEpisode[],
  unverifiable: number,
  operating: OperatingReport,
): ReliabilityReport {
  const counts = {
    observedEpisodes: 0,
    eligibleResolved: 0,
    interventionFreeResolved: 0,
    manuallyResolved: 0,
    eligiblePending: 0,
    pendingWithIntervention: 0,
    authorizationExcluded: 0,
    cancelledOrSuperseded: 0,
    delegatedLocalAllowances: 0,
    unmeasured: 0,
  }
  // Everything is judged as of `to`: an episode that was resolved after it still counts as pending
  // here.
  const isBy = (time: string | null) => time !== null && Date.parse(time) <= Date.parse(to)
  const latest = latestOfEach(pairs)
  // An episode that has opened by `to` stands in for its parent, which is then counted as
  // delegated and not a second time as an observed episode.
  const parents = new Set(
    latest.flatMap(({ episode: { measurement } }) =>
      measurement && isBy(measurement.openedAt) ? [measurement.parentEpisodeId] : [],
    ),
  )

  const eligible: Measured[] = []
  for (const { episode, work } of latest) {
    const { measurement, state, completedAt, generation } = episode
    if (measurement && !isBy(measurement.openedAt)) continue
    // Without a measurement there is no opening time to compare, so such an episode is counted as
    // unmeasured whatever the range.
    if (!measurement || measurement.unattributedAttempt) {
      counts.unmeasured++
      continue
    }
    const isCancelled =
      (state === 'cancelled' && isBy(completedAt)) || (isGivenUp(work) && isBy(work.settledAt))
    // The episode's own word isn't enough: its work must be verified and still be in the same
    // generation. Otherwise the episode stays pending.
    const isResolved =
      state === 'resolved' &&
      isVerified(work) &&
      work.generation === generation &&
      isBy(completedAt)
    const isEarlier = Date.parse(measurement.openedAt) < Date.parse(from)
    // Older episodes matter while they are open. For a range from day 10 to day 20, one opened on
    // day 8 and resolved on day 12 is left out, but one still open on day 20 is kept.
    if (isEarlier && (isResolved || isCancelled)) continue
    if (parents.has(measurement.identity)) {
      counts.delegatedLocalAllowances++
      continue
    }
    counts.observedEpisodes++
    // Cancellation is looked at before authorization, so a blocked episode that was cancelled
    // counts once, as cancelled.
    if (isCancelled) counts.cancelledOrSuperseded++
    else if (measurement.authorizationBlocked) counts.authorizationExcluded++
    else {
      eligible.push({ episode, work, measurement, isResolved })
      if (isResolved) {
        counts.eligibleResolved++
        if (measurement.manualIntervention) counts.manuallyResolved++
        else counts.interventionFreeResolved++
      } else {
        counts.eligiblePending++
        if (measurement.manualIntervention) counts.pendingWithIntervention++
      }
    }
  }

  const { eligibleResolved, interventionFreeResolved, eligiblePending, unmeasured } = counts
  const rate = eligibleResolved ? interventionFreeResolved / eligibleResolved : null
  // A single pending, unmeasured or unverifiable episode makes `targetMet` null, even at a rate of
  // 1. With all known, 99 of 100 meets the target and 98 doesn't; with nothing resolved, the rate
  // is null too.
  const isAllKnown = !eligiblePending && !unmeasured && !unverifiable
  return reliabilityReportSchema.parse({
    operating,
    from,
    to,
    ...counts,
    unverifiable,
    interventionFreeRate: rate,
    targetMet: rate !== null && isAllKnown ? rate >= targetRate : null,
    cohorts: countCohorts(eligible),
    strategies: countStrategies(eligible),
  })
}

/** A restored episode goes on under its old name. */
function latestOfEach(pairs: MeasuredEpisode[]) {
  const latest = new Map<string, MeasuredEpisode>()
  for (const pair of pairs) {
    // Episodes without a measurement have no identity and go by their id. At equal revisions the
    // first one stays.
    const identity = pair.episode.measurement?.identity ?? pair.episode.id
    const known = latest.get(identity)
    if (!known || pair.episode.revision > known.episode.revision) latest.set(identity, pair)
  }
  return [...latest.values()]
}

function countCohorts(eligible: Measured[]): ReliabilityReport['cohorts'] {
  const cohorts = new Map<string, ReliabilityReport['cohorts'][number]>()
  for (const { episode, work, measurement, isResolved } of eligible) {
    const { routineId } = work
    const { buildVersion, manualIntervention } = measurement
    const { policyVersion } = episode
    const key = JSON.stringify([routineId, buildVersion, policyVersion])
    const none = { episodes: 0, resolved: 0, interventionFree: 0, pending: 0 }
    const cohort = cohorts.get(key) ?? { routineId, buildVersion, policyVersion, ...none }
    // The map holds the same object that is counted up below, so later episodes of the cohort find
    // these numbers.
    cohorts.set(key, cohort)
    cohort.episodes++
    if (!isResolved) cohort.pending++
    else {
      cohort.resolved++
      if (!manualIntervention) cohort.interventionFree++
    }
  }
  return [...cohorts.values()]
}

function countStrategies(eligible: Measured[]): ReliabilityReport['strategies'] {
  return recoveryStrategySchema.options.map((strategy) => {
    // An episode that claimed two strategies adds to the claims of both, but its completion is
    // credited just to the one that `episode.strategy` names.
    const claiming = eligible.filter(({ measurement }) => measurement.strategyClaims[strategy] > 0)
    return {
      strategy,
      claims: claiming.reduce((sum, one) => sum + one.measurement.strategyClaims[strategy], 0),
      verifiedCompletionsFollowing: claiming.filter(
        ({ isResolved, episode }) => isResolved && episode.strategy === strategy,
      ).length,
    }
  })
}
