/*
 * Runs a table of front matters through `readMemoryTrust` and compares status, basis, assessment
 * date and evidence, in that order.
 */
import { expect, test } from 'vitest'
import { readMemoryTrust } from './memoryTrust.ts'

const checked = { method: 'agent-source-check', verifiedAt: '2030-05-01', evidence: 'Mail' }
const importProvenance = { importedAt: '2030-04-01' }

// In the second row the numeric evidence becomes null. In the third, 'trusted' is no known status,
// so the older `verified` fields decide.
test.each([
  [{ verified: true }, ['accepted', 'user-review', null, null]],
  [
    {
      memoryTrust: { status: 'accepted', basis: 'import-exception', evidence: 3 },
      verified: false,
    },
    ['accepted', 'import-exception', null, null],
  ],
  [
    {
      memoryTrust: { status: 'trusted', basis: 'user-review' },
      verified: true,
      verification: checked,
    },
    ['corroborated', 'agent-source-check', '2030-05-01', 'Mail'],
  ],
  [{ verified: false, importProvenance }, ['accepted', 'legacy-import-policy', '2030-04-01', null]],
  [
    { verified: false, importProvenance, conflictCandidateOf: 'a' },
    ['needs-review', 'legacy-unverified', '2030-04-01', null],
  ],
  [{ verified: false }, ['needs-review', 'legacy-unverified', null, null]],
  [{ verified: 'true' }, undefined],
])('trust of %j', (frontmatter, expected) => {
  const trust = readMemoryTrust({ frontmatter })
  // The guard lets undefined through, which the last row expects because the text 'true' is not
  // the boolean.
  expect(trust && [trust.status, trust.basis, trust.assessedAt, trust.evidence]).toEqual(expected)
})
