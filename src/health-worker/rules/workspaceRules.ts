/*
 * Turns facts already gathered about the workspace into proposals, without touching a file itself.
 * Transactions yield one proposal apiece, and the index, the protocol block and the Now file at
 * most one each. The last three name a repair by its `fixId`. An unresolved transaction names
 * none, as it has to be inspected first.
 */
import type { WorkspaceFacts } from '../../shared/health/healthProtocol.ts'
import { keepAddedLines } from '../../shared/memory/keepAddedLines.ts'
import { nowFile, runtimeInstructionsFile } from '../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { evidence, type Proposal } from './buildFinding.ts'
import { normalizedText } from './textFacts.ts'

/**
 * Stands as the subject of an index finding, which concerns the index as a whole and no single
 * document.
 */
const indexFolder = '.tav/indexes'

/** What is wrong with the system's own files. */
export function workspaceRules(facts: WorkspaceFacts): Proposal[] {
  const proposals: Proposal[] = facts.unresolvedTransactions.map((name) => ({
    ruleId: 'memory.transaction.unresolved',
    title: 'Unresolved memory transaction',
    explanation:
      'An interrupted transaction remains after recovery and needs inspection before further mutation.',
    subjects: [{ path: name }],
    evidence: [evidence('transaction', name, 'transaction', name)],
    key: name,
  }))
  if (!facts.indexHealthy)
    proposals.push({
      ruleId: 'memory.index.stale',
      title: 'Derived memory index is stale or corrupt',
      explanation: 'The device index does not match the current canonical source hashes.',
      subjects: [{ path: indexFolder }],
      evidence: [evidence('index', indexFolder, 'source hashes', 'Index mismatch')],
      fixId: 'rebuild-derived-index',
    })
  if (!facts.protocolHealthy)
    proposals.push({
      ruleId: 'memory.protocol.managed-drift',
      title: 'Managed workspace instructions have drifted',
      explanation:
        'The product-managed protocol or CLAUDE.md block is missing or does not match the manifest version.',
      subjects: [{ path: runtimeInstructionsFile }],
      evidence: [
        evidence('protocol', runtimeInstructionsFile, 'managed block', 'Protocol mismatch'),
      ],
      fixId: 'restore-managed-protocol',
    })
  const { expectedNow, currentNow } = facts
  // Both texts must be known: a null on either side means there is nothing to compare, and no
  // drift is reported. The hashes in the evidence are taken from the raw texts, not from the
  // normalized ones that decide here.
  if (expectedNow !== null && currentNow !== null && !isCurrent(expectedNow, currentNow))
    proposals.push({
      ruleId: 'memory.now.drift',
      title: 'Now.md is out of date',
      explanation: 'The bounded current-state view does not match its deterministic inputs.',
      subjects: [{ path: nowFile }],
      evidence: [
        evidence('document', nowFile, 'generated content hash', sha256Hex(currentNow)),
        evidence('document', nowFile, 'expected content hash', sha256Hex(expectedNow)),
      ],
      scope: 'generated',
      fixId: 'regenerate-now',
    })
  return proposals
}

/**
 * Compares after `keepAddedLines` has worked the current text into the expected one, not with the
 * bare expected text. Its result is normalized again, so that both sides of the comparison have
 * the same form. Line ends and trailing spaces therefore don't count as drift: "a  \r\nb" and
 * "a\nb" are the same.
 */
function isCurrent(expectedNow: string, currentNow: string) {
  const [expected, current] = [expectedNow, currentNow].map(normalizedText) as [string, string]
  return normalizedText(keepAddedLines(expected, current)) === current
}
