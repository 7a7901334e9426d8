/*
 * Turns an outcome into at most one award: of the rates already in force when it occurred, the
 * newest is taken and its minutes are multiplied by the quantity. The awardId is a hash of metric,
 * activity, outcome key and rate version, so the same outcome and rate give the same id again.
 */
import { compareTexts } from '../shared/compareTexts.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type { ValueAward, ValueOutcome, ValueRate } from '../shared/records/valueMetrics.ts'

/** Credits an outcome with the minutes that its kind was worth at its time. */
export class RateCardAwards {
  readonly outcomeKinds: ReadonlySet<string>

  constructor(outcomeKinds: Iterable<string>) {
    this.outcomeKinds = new Set(outcomeKinds)
  }

  awardsFor(outcome: ValueOutcome, rates: ValueRate[]): ValueAward[] {
    const { kind, outcomeId, deduplicationKey, occurredAt, quantity } = outcome
    if (!this.outcomeKinds.has(kind)) return []
    // Times are compared as texts here, so both sides must be written in the same UTC form.
    const rate = rates
      .filter(({ activityId, effectiveAt }) => activityId === kind && effectiveAt <= occurredAt)
      .reduce<ValueRate | null>((best, each) => (best && isNewer(best, each) ? best : each), null)
    // An outcome older than each rate of its kind earns nothing.
    if (!rate) return []
    const { metricId, activityId, minutesPerUnit, rateCardVersion } = rate
    return [
      {
        schemaVersion: 1,
        awardId: sha256Hex([metricId, activityId, deduplicationKey, rateCardVersion].join('\n')),
        metricId,
        activityId,
        outcomeId,
        outcomeDeduplicationKey: deduplicationKey,
        occurredAt,
        quantity,
        minutesPerUnit,
        rateCardVersion,
        creditedValue: quantity * minutesPerUnit,
      },
    ]
  }
}

/**
 * At equal times the versions decide, so that the order of the list does not.
 */
function isNewer(one: ValueRate, other: ValueRate) {
  const byTime = compareTexts(one.effectiveAt, other.effectiveAt)
  return (byTime || compareTexts(one.rateCardVersion, other.rateCardVersion)) > 0
}
