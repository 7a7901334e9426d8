/*
 * Prices outcomes by the rate card, commits them with their awards and corrections in one batch,
 * and tells listeners which metrics have moved. A query writes as well as reads: it first records
 * the open tasks of the week, then has the store add up the figures. If either step fails, the
 * report comes back as unavailable instead of an error. Failures in record reach the caller, while
 * recordSafely reports them and answers null.
 */
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import type { WeekObligations } from '../shared/records/tasks.ts'
import {
  type ValueMetricCatalog,
  type ValueMetricReport,
  type ValueMetricsChange,
  type ValueOutcome,
  type ValuePeriod,
  type ValueReconciliation,
  valueMetricReportSchema,
} from '../shared/records/valueMetrics.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import { carriedCommitments } from './carriedCommitments.ts'
import { RateCardAwards } from './RateCardAwards.ts'
import { timeReturned } from './timeReturned.ts'
import type { ValueMetricStore } from './ValueMetricStore.ts'
import { valuePeriodRange } from './valuePeriodRange.ts'

interface Needs {
  store: ValueMetricStore
  clock: Pick<SystemClock, 'now'>
  timezone(): string
  /** The tasks of this week; nothing while there are none to be had. */
  week(): Promise<Pick<WeekObligations, 'weekStart' | 'open'> | undefined>
  changed(change: ValueMetricsChange): void
}

const statement = 'Estimated from measured use of the previous Tavrin platform.'

/** Estimates the working time that Tavrin saves the user. */
export class ValueMetricsService {
  #needs: Needs
  #catalog = timeReturned
  /**
   * Kinds without a rate get no award, yet their outcomes are still stored.
   */
  #awards = new RateCardAwards(timeReturned.rates.map(({ activityId }) => activityId))

  /** By week and id. */
  #carried = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  catalog(): ValueMetricCatalog {
    // A copy, so that no caller can alter the rates by which later outcomes are priced.
    return structuredClone(this.#catalog)
  }

  record(given: ValueOutcome[], reconciliations: ValueReconciliation[] = []) {
    // This must come before the awards, because the rate is chosen by comparing times as texts.
    const outcomes = given.map(inUtc)
    const awards = outcomes.flatMap((one) => this.#awards.awardsFor(one, this.#catalog.rates))
    const { store, clock, changed } = this.#needs
    const batch = store.recordBatch(outcomes, awards, reconciliations.map(inUtc))
    const { committedMetricIds: metricIds } = batch
    // Told only after the batch is committed. A repeated batch moves no figure, so its list is
    // empty and nobody is told.
    if (metricIds.length) changed({ metricIds, committedAt: clock.now().toISOString() })
    return batch
  }

  /** For those whose own work is done, and must not fail over this. Answers null when it did. */
  recordSafely(outcomes: ValueOutcome[], reconciliations?: ValueReconciliation[]) {
    try {
      return this.record(outcomes, reconciliations)
    } catch (failure) {
      diagnostics.capture('metrics.failed', failure)
      return null
    }
  }

  async query(metricId: string, period: ValuePeriod): Promise<ValueMetricReport> {
    const metric = this.#catalog.metrics.find((each) => each.metricId === metricId)
    // Thrown outside the try below, so a wrong id is an error and not an unavailable report.
    if (!metric) throw new ProductError('not-found', `Unknown value metric: ${metricId}`)
    const now = this.#needs.clock.now()
    const rates = this.#catalog.rates.filter((rate) => rate.metricId === metricId)
    const versions = [...new Set(rates.map(({ rateCardVersion }) => rateCardVersion))]
    const basis = {
      schemaVersion: 1 as const,
      metric,
      period,
      generatedAt: now.toISOString(),
      methodology: { rateCardVersions: versions, rates, statement },
    }
    try {
      // Comes before the sums, so that tasks counted just now are already in this report.
      await this.#carryTasks(now)
      const { rateCardVersions, ...figures } = this.#needs.store.aggregate({
        ...valuePeriodRange(now, this.#needs.timezone(), period),
        metricId,
        activityLabels: Object.fromEntries(rates.map((rate) => [rate.activityId, rate.label])),
      })
      // Once the ledger holds awards, the report names the versions they were priced by; until
      // then it names those of the catalog.
      if (rateCardVersions.length) basis.methodology.rateCardVersions = rateCardVersions
      return valueMetricReportSchema.parse({
        ...basis,
        ...figures,
        status: 'ready',
        message: null,
      })
    } catch (failure) {
      diagnostics.capture('metrics.failed', failure)
      return {
        ...basis,
        status: 'unavailable',
        message: 'Time returned is temporarily unavailable.',
        trackingStartedAt: null,
        selectedPeriodValue: null,
        lifetimeValue: null,
        thisWeekValue: null,
        breakdown: [],
        weeklySeries: [],
      }
    }
  }

  /** Most of them have counted when the figures are asked for again. */
  async #carryTasks(now: Date) {
    // Without a week there is no weekStart, and nothing is recorded.
    const { weekStart, open = [] } = (await this.#needs.week()) ?? {}
    const isCounted = ({ obligationId }: { obligationId: string }) =>
      this.#carried.has(`${weekStart} ${obligationId}`)
    // The set lives in memory only and merely spares repeated writes. After a restart the tasks
    // are recorded again, and the ledger ignores them by their keys.
    const tasks = open.filter((task) => !isCounted(task))
    if (!weekStart || !tasks.length) return
    this.record(carriedCommitments({ weekStart, open: tasks }, now))
    // Marked only after record has succeeded, so a failed batch is tried again at the next query.
    for (const { obligationId } of tasks) this.#carried.add(`${weekStart} ${obligationId}`)
  }

  close() {
    this.#needs.store.close()
  }
}

/** Calendars and mails bring times of any zone, and the ledger compares them as texts. */
function inUtc<Dated extends { occurredAt: string }>(record: Dated): Dated {
  // For example, 06:58:30+09:00 becomes 21:58:30.000Z of the day before. A time that cannot be
  // read throws a RangeError before anything is written.
  return { ...record, occurredAt: new Date(record.occurredAt).toISOString() }
}
