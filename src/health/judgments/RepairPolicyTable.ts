export interface RepairPolicy {
  operation: 'patch' | 'link'
  /** The fields of the front matter that may change. */
  fields: string[]
  /** `status`: several status sections may become one. */
  body: 'status' | 'preserve'
}

const patch = (body: RepairPolicy['body'], ...fields: string[]): RepairPolicy => {
  return { operation: 'patch', fields, body }
}
const link: RepairPolicy = { operation: 'link', fields: [], body: 'preserve' }

/** What the AI may change for a finding, besides choosing among documents. */
export const RepairPolicyTable: Partial<Record<string, RepairPolicy>> = {
  'memory.status.stacked': patch('status', 'status'),
  'memory.status.body-drift': patch('preserve', 'status'),
  'memory.commitment.due-drift': patch('preserve', 'due', 'followUpDate', 'status'),
  'memory.record.possibly-stale': patch('preserve', 'status'),
  'memory.relationship.orphan': link,
  'memory.decision.unpropagated': link,
}
