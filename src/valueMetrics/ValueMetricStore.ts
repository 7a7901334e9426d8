import { join } from 'node:path'
import type Database from 'better-sqlite3'
import { productFolder } from '../shared/memory/workspaceLayout.ts'
import { isDamage, setAside } from '../shared/node/storage/openDatabase.ts'
import {
  type ValueAward,
  type ValueOutcome,
  type ValueReconciliation,
  valueAwardSchema,
  valueOutcomeSchema,
  valueReconciliationSchema,
} from '../shared/records/valueMetrics.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import { type AggregateQuery, aggregateValue } from './aggregateValue.ts'
import { openValueDatabase } from './openValueDatabase.ts'
import { reconcileAwards } from './reconcileAwards.ts'

interface CommittedBatch {
  outcomesInserted: number
  awardsInserted: number
  adjustmentsInserted: number
  /** Those whose figures are others now. */
  committedMetricIds: string[]
}

/**
 * The ledger of one workspace: what Tavrin has done for the user, and the minutes for it. Nothing in
 * it is changed or deleted; corrections are rows of their own. All times are those of UTC, since they
 * are compared as texts.
 */
export class ValueMetricStore {
  #file: string
  #clock: Pick<SystemClock, 'now'>
  #database: Database.Database | null = null
  #isClosed = false

  constructor(workspacePath: string, clock: Pick<SystemClock, 'now'>) {
    this.#file = join(workspacePath, productFolder, 'value-metrics', 'v2', 'value.sqlite')
    this.#clock = clock
  }

  /** All or nothing. What is known already changes nothing. */
  recordBatch(
    givenOutcomes: ValueOutcome[],
    givenAwards: ValueAward[],
    givenReconciliations: ValueReconciliation[] = [],
  ): CommittedBatch {
    const outcomes = valueOutcomeSchema.array().parse(givenOutcomes)
    const awards = valueAwardSchema.array().parse(givenAwards)
    const reconciliations = valueReconciliationSchema.array().parse(givenReconciliations)
    const keys = new Set(outcomes.map(({ deduplicationKey }) => deduplicationKey))
    if (!awards.every(({ outcomeDeduplicationKey }) => keys.has(outcomeDeduplicationKey)))
      throw new Error('Every award in a batch requires its outcome event')

    return this.#use((database) =>
      database
        .transaction(() => {
          const outcomesInserted = insertOutcomes(database, outcomes)
          const credited = insertAwards(database, awards)
          const adjusted = reconciliations.flatMap((each) => reconcileAwards(database, each))
          return {
            outcomesInserted,
            awardsInserted: credited.length,
            adjustmentsInserted: adjusted.length,
            committedMetricIds: [...new Set([...credited, ...adjusted])],
          }
        })
        .immediate(),
    )
  }

  aggregate(query: AggregateQuery) {
    return this.#use((database) => aggregateValue(database, query))
  }

  close() {
    this.#isClosed = true
    this.#database?.close()
    this.#database = null
  }

  /** A damaged ledger is kept beside a new one: the figures begin anew, rather than never to return. */
  #use<Result>(work: (database: Database.Database) => Result) {
    try {
      return work(this.#open())
    } catch (failure) {
      if (!isDamage(failure) || !this.#database) throw failure
      this.#database.close()
      this.#database = null
      setAside(this.#file)
      return work(this.#open())
    }
  }

  #open() {
    if (this.#isClosed) throw new Error('Value metric store is closed')
    this.#database ??= openValueDatabase(this.#file, this.#clock.now())
    return this.#database
  }
}

function insertOutcomes(database: Database.Database, outcomes: ValueOutcome[]) {
  const insert = database.prepare(`
    INSERT OR IGNORE INTO outcomes VALUES
    (@deduplicationKey, @outcomeId, @kind, @sourceFeature, @occurredAt, @quantity, @facts)`)
  return outcomes.filter(
    (outcome) => insert.run({ ...outcome, facts: JSON.stringify(outcome.facts) }).changes,
  ).length
}

/** The metric of each new one. */
function insertAwards(database: Database.Database, awards: ValueAward[]) {
  const insert = database.prepare(`
    INSERT OR IGNORE INTO awards VALUES
    (@awardId, @outcomeDeduplicationKey, @metricId, @activityId, @occurredAt, @quantity,
     @minutesPerUnit, @creditedValue, @rateCardVersion)`)
  return awards.filter((award) => insert.run(award).changes).map(({ metricId }) => metricId)
}
