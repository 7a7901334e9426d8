/*
 * Turns operating samples and work records into one report on a range of time. Samples are
 * narrowed to the workspace and range, sorted by time and split by kind. Later steps lean on that
 * order: the binary search for waits, the summing of CPU time and the choice of the newest
 * freshness sample. Time that no availability interval covers is reported as unknown, apart from
 * time in which a routine couldn't run.
 */
import { coveredMs, type Interval } from '../../shared/coveredMs.ts'
import {
  maximumIntervalMs,
  type OperatingMetricSample,
  type ReliabilityQuery,
} from '../../shared/node/routineStore/operatingMetrics.ts'
import {
  type OperatingReport,
  operatingReportSchema,
} from '../../shared/node/routineStore/reliabilityReport.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { type FreshnessRoutineId, freshnessTargets } from '../../shared/records/routineProgress.ts'
import { type RoutineId, routineIdSchema } from '../../shared/records/routines.ts'
import { measureDelivery } from './measureDelivery.ts'

/**
 * Narrows the sample union to one kind, so that its own fields can be read without a cast.
 */
type Sample<Kind> = Extract<OperatingMetricSample, { kind: Kind }>
type Availability = Sample<'availability'> & { interval: Interval }

/** How well the routines ran in a time, as far as anybody has measured it. */
export function buildOperatingReport(
  { workspaceId, from, to }: ReliabilityQuery,
  given: OperatingMetricSample[],
  works: WorkRecord[],
  unverifiable: number,
): OperatingReport {
  const range: Interval = [Date.parse(from), Date.parse(to)]
  // Filtering makes a new array, so the sort leaves the caller's order alone.
  const samples = given
    .filter((sample) => sample.workspaceId === workspaceId && isWithin(sample, range))
    .sort((a, b) => Date.parse(a.at) - Date.parse(b.at))
  const ofKind = <Kind extends OperatingMetricSample['kind']>(kind: Kind) =>
    samples.filter((sample): sample is Sample<Kind> => sample.kind === kind)
  const availability = ofKind('availability').map(
    (sample): Availability => ({
      ...sample,
      interval: [Date.parse(sample.from), Date.parse(sample.at)],
    }),
  )
  const lost = availability.reduce((sum, { lostSamples }) => sum + lostSamples, 0)

  return operatingReportSchema.parse({
    availability: routineIdSchema.options.map((routineId) => {
      const { observed, runnable } = measure(availability, range, routineId)
      const unknownMs = Math.max(0, range[1] - range[0] - observed)
      return { routineId, observedMs: observed, runnableMs: runnable, unknownMs }
    }),
    queue: measureWaits(ofKind('dispatch'), availability, range),
    resources: measureResources(availability, range),
    freshness: (['calendar-refresh', 'email-triage'] as const).map((routineId) =>
      measureFreshness(ofKind('freshness'), routineId),
    ),
    delivery: measureDelivery(works, range),
    cohorts: countCohorts(samples),
    unverifiableSamples: unverifiable + lost,
  })
}

function isWithin(sample: OperatingMetricSample, [from, to]: Interval) {
  const at = Date.parse(sample.at)
  // An availability sample is a stretch that ends at `at`, the others are moments. In a range from
  // 100 to 200, a stretch from 190 to 210 is kept for the part inside, but a dispatch at 210 is
  // not.
  return at >= from && (sample.kind === 'availability' ? Date.parse(sample.from) < to : at <= to)
}

/** How long a window was observed, and how long a routine, or one run of it, could have run then. */
function measure(
  availability: Availability[],
  window: Interval,
  routineId: RoutineId,
  scope?: string,
) {
  // Without a scope the exclusions are ignored: a routine counts as runnable even while some of
  // its scopes were held back.
  const runnable = availability.filter(
    (sample) =>
      sample.runnable.includes(routineId) &&
      !(scope !== undefined && sample.excludedScopes.includes(scope)),
  )
  return {
    observed: coveredMs(intervalsOf(availability), window),
    runnable: coveredMs(intervalsOf(runnable), window),
  }
}

function intervalsOf(availability: Availability[]) {
  return availability.map(({ interval }) => interval)
}

function measureWaits(
  dispatches: Sample<'dispatch'>[],
  availability: Availability[],
  [from, to]: Interval,
): OperatingReport['queue'] {
  // The ends of the intervals ascend because the samples were sorted by `at`; `firstFrom` gives
  // wrong indexes without that.
  const times = availability.map(({ interval }) => interval[1])
  const queue = {
    dispatches: 0,
    runnableWaitMs: 0,
    notRunnableWaitMs: 0,
    unknownWaitMs: 0,
    maxObservedRunnableWaitMs: 0,
  }
  for (const { routineId, scope, queuedAt, dueAt, at } of dispatches) {
    // A wait begins once the dispatch is both queued and due. Queued at 100, due at 150 and sent
    // at 180, it waited from 150 to 180, cut to the range.
    const start = Math.max(from, Date.parse(queuedAt), Date.parse(dueAt))
    const end = Math.min(to, Date.parse(at))
    // Only these can reach into the wait: of ninety days there are hundreds of thousands.
    const first = firstFrom(times, start)
    // An interval that overlaps the wait may end after it, though by no more than its own length,
    // which is taken to be at most `maximumIntervalMs`. The added 1 keeps an interval that ends
    // exactly there, because a slice leaves out its end index.
    const during = availability.slice(first, firstFrom(times, end + maximumIntervalMs + 1))
    const { observed, runnable } = measure(during, [start, end], routineId, scope)
    queue.dispatches++
    queue.runnableWaitMs += runnable
    // The three sums split the wait: of 100 ms with 80 observed and 50 of those runnable, they
    // grow by 50, 30 and 20.
    queue.notRunnableWaitMs += Math.max(0, observed - runnable)
    queue.unknownWaitMs += Math.max(0, end - start - observed)
    queue.maxObservedRunnableWaitMs = Math.max(queue.maxObservedRunnableWaitMs, runnable)
  }
  return queue
}

/** The index of the first of some ordered times that isn't earlier. */
function firstFrom(times: number[], time: number) {
  // For [10, 20, 20, 30], the time 20 gives 1 and the time 31 gives 4, the length, which makes an
  // empty slice.
  let [low, high] = [0, times.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (times[middle]! < time) low = middle + 1
    else high = middle
  }
  return low
}

function measureResources(
  availability: Availability[],
  [from, to]: Interval,
): OperatingReport['resources'] {
  const resources: OperatingReport['resources'] = {
    scope: 'application',
    intervals: 0,
    cpuMeasuredIntervals: 0,
    cpuSeconds: null,
    peakResidentBytes: null,
    peakProcesses: null,
  }
  let countedUntil = Number.NEGATIVE_INFINITY
  for (const sample of availability) {
    const [start, end] = sample.interval
    // A reading can't be divided, so an interval that sticks out of the range is dropped whole.
    if (start < from || end > to) continue
    resources.intervals++
    resources.peakResidentBytes = higher(resources.peakResidentBytes, sample.residentBytes)
    resources.peakProcesses = higher(resources.peakProcesses, sample.processes)
    // Intervals that overlap have measured the same work.
    if (sample.cpuSeconds === null || start < countedUntil) continue
    // Of the intervals 0 to 10, 5 to 15 and 10 to 20, the first and third add their CPU time. The
    // second still counts for the peaks above.
    resources.cpuMeasuredIntervals++
    // The sum stays null until something was measured, which keeps "not measured" apart from zero.
    resources.cpuSeconds = (resources.cpuSeconds ?? 0) + sample.cpuSeconds
    countedUntil = end
  }
  return resources
}

function higher(a: number | null, b: number | null) {
  return a === null || b === null ? (a ?? b) : Math.max(a, b)
}

function measureFreshness(
  samples: Sample<'freshness'>[],
  routineId: FreshnessRoutineId,
): OperatingReport['freshness'][number] {
  // A map keeps the last value set for a key, so the time order leaves the newest sample of each
  // scope.
  const latest = new Map(
    samples
      .filter((sample) => sample.routineId === routineId)
      .map((sample) => [sample.scope, sample]),
  )
  // A scope without an observation gets -1. An observation dated after its sample also gives a
  // negative age, and both end up under unknown.
  const ages = [...latest.values()].map(({ at, observedAt }) =>
    observedAt === null ? -1 : Date.parse(at) - Date.parse(observedAt),
  )
  const { soft, material } = freshnessTargets[routineId]
  // The lower bound belongs to a bucket and the upper doesn't: if soft were 10 and material 20, an
  // age of 10 would be soft stale and one of 20 material stale.
  const count = (from: number, below: number) =>
    ages.filter((age) => age >= from && age < below).length
  const known = ages.filter((age) => age >= 0)
  return {
    routineId,
    accountsObserved: ages.length,
    withinSoftTarget: count(0, soft),
    softStale: count(soft, material),
    materialStale: count(material, Number.POSITIVE_INFINITY),
    unknown: ages.length - known.length,
    maximumAgeMs: known.length ? Math.max(...known) : null,
  }
}

function countCohorts(samples: OperatingMetricSample[]): OperatingReport['cohorts'] {
  const cohorts = new Map<string, OperatingReport['cohorts'][number]>()
  for (const { buildVersion, policyVersion } of samples) {
    const key = JSON.stringify([buildVersion, policyVersion])
    const cohort = cohorts.get(key) ?? { buildVersion, policyVersion, samples: 0 }
    cohorts.set(key, { ...cohort, samples: cohort.samples + 1 })
  }
  return [...cohorts.values()]
}
