/*
 * Holds one table that gives each rule its class of evidence and its impact, and derives the type
 * of the rule ids from the table's keys. Three small helpers fix the class, so that an entry only
 * has to state the impact.
 */
import type { HealthEvidenceClass, HealthImpact } from '../../shared/records/memoryHealth.ts'

/**
 * The two are independent: a certain finding may matter little more than a candidate, as exact and
 * likely duplicates are both of medium impact.
 */
interface Traits {
  evidenceClass: HealthEvidenceClass
  impact: HealthImpact
}

const certain = (impact: HealthImpact): Traits => ({ evidenceClass: 'certain', impact })
const candidate = (impact: HealthImpact): Traits => ({ evidenceClass: 'candidate', impact })
const coverage = (impact: HealthImpact): Traits => ({ evidenceClass: 'coverage', impact })

/** Every rule, with how sure it is and how much its findings matter. */
export const findingTraits = {
  'memory.frontmatter.invalid': certain('high'),
  'memory.schema.invalid-date': certain('medium'),
  'memory.schema.invalid-known-field': certain('medium'),
  'memory.link.empty': certain('medium'),
  'memory.link.ambiguous': certain('high'),
  'memory.link.unresolved': certain('medium'),
  'memory.journal.route-mismatch': certain('medium'),
  'memory.meeting.breadcrumb-mismatch': certain('high'),
  'memory.id.duplicate': certain('critical'),
  'memory.path.portable-collision': certain('critical'),
  'memory.content.exact-duplicate': certain('medium'),
  'memory.transaction.unresolved': certain('critical'),
  'memory.index.stale': certain('medium'),
  'memory.protocol.managed-drift': certain('high'),
  'memory.now.drift': certain('medium'),
  'memory.content.likely-duplicate': candidate('medium'),
  'memory.status.stacked': candidate('medium'),
  'memory.status.body-drift': candidate('medium'),
  'memory.commitment.due-drift': candidate('medium'),
  'memory.record.possibly-stale': candidate('low'),
  'memory.relationship.orphan': candidate('low'),
  'memory.decision.unpropagated': candidate('medium'),
  'memory.link.coverage-gap': coverage('low'),
  'memory.coverage.attendee-person': coverage('low'),
  'memory.coverage.project-operability': coverage('medium'),
}
/**
 * Taken from the keys, so an id cannot exist without its traits. Renaming or removing a key makes
 * code that uses the old id under this type fail to compile.
 */
export type HealthRuleId = keyof typeof findingTraits
