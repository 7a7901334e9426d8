import { randomUUID } from 'node:crypto'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { type ValueOutcome, valueOutcomeSchema } from '../shared/records/valueMetrics.ts'

interface Outcome extends Pick<ValueOutcome, 'kind' | 'sourceFeature' | 'occurredAt'> {
  /** What makes it this outcome and no other: with the same parts it counts once. */
  deduplicationParts: string[]
  quantity?: number
  facts?: ValueOutcome['facts']
}

/** Something useful that a feature has done for the user, for the time that it saved. */
export function valueOutcome({ deduplicationParts, quantity = 1, facts = {}, ...what }: Outcome) {
  return valueOutcomeSchema.parse({
    schemaVersion: 1,
    outcomeId: randomUUID(),
    ...what,
    deduplicationKey: sha256Hex(deduplicationParts.join('\n')),
    quantity,
    facts,
  })
}
