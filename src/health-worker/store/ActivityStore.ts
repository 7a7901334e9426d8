/*
 * Writes health events and assertion findings to two tables and reads them back, newest first.
 * Each row holds the whole object as JSON beside the id and time, and reading parses that JSON
 * without checking its shape. `recordAssertions` also goes through `record`, so a doubtful
 * assertion shows up in the general activity list too.
 */
import { randomUUID } from 'node:crypto'
import type { AssertionFinding, HealthActivityEvent } from '../../shared/records/memoryHealth.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'

interface Row {
  json: string
}

/** Keeps what happened, for people to read. */
export class ActivityStore {
  #database: HealthDatabase

  constructor(database: HealthDatabase) {
    this.#database = database
  }

  record(event: HealthActivityEvent) {
    this.#database
      .prepare('INSERT OR REPLACE INTO activity VALUES (?, ?, ?)')
      .run(event.eventId, event.occurredAt, JSON.stringify(event))
  }

  /**
   * The id breaks ties between events of the same moment, so repeated calls return them in the
   * same order.
   */
  list(limit: number): HealthActivityEvent[] {
    return this.#database
      .prepare<[number], Row>(
        'SELECT json FROM activity ORDER BY occurred_at DESC, event_id DESC LIMIT ?',
      )
      .all(limit)
      .map(({ json }) => JSON.parse(json))
  }

  /** What is doubtful in the memories that the assistant wrote. */
  recordAssertions(assertions: AssertionFinding[]) {
    // One transaction holds both writes for the whole batch: if one fails, no assertion is left
    // without its event. `immediate` takes the write lock at the start instead of at the first
    // write.
    this.#database
      .transaction(() => {
        for (const assertion of assertions) {
          const { findingId, severity, ruleId, excerpt, occurredAt, runId } = assertion
          this.#database
            .prepare('INSERT OR REPLACE INTO assertions VALUES (?, ?, ?)')
            .run(findingId, occurredAt, JSON.stringify(assertion))
          const isStop = severity === 'stop'
          // The event gets a fresh id each time, so recording a finding again adds another event
          // instead of replacing the earlier one.
          this.record({
            eventId: randomUUID(),
            type: isStop ? 'assertion-block' : 'assertion-check',
            outcome: 'recorded',
            title: isStop
              ? 'Agent memory assertion withheld'
              : 'Agent memory assertion flagged for review',
            detail: `${ruleId}: ${excerpt}`,
            occurredAt,
            runId,
            findingFingerprint: null,
          })
        }
      })
      .immediate()
  }

  /**
   * Returns at most the 500 latest, however many are stored.
   */
  assertions(): AssertionFinding[] {
    return this.#database
      .prepare<[], Row>('SELECT json FROM assertions ORDER BY occurred_at DESC LIMIT 500')
      .all()
      .map(({ json }) => JSON.parse(json))
  }
}
