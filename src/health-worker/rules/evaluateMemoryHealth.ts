/*
 * Sorts the documents, gathers what has to be known about the memory as a whole, and then lets the
 * rules judge each document, the groups of duplicates and the workspace. The links come first,
 * because the status rules ask whether anything links to a document. The rules only return
 * proposals; these become findings at the end, where repeated fingerprints are dropped.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import type { WorkspaceFacts } from '../../shared/health/healthProtocol.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { localDateContext } from '../../shared/localDateContext.ts'
import type { LinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import { buildFinding, evidence, type Proposal } from './buildFinding.ts'
import { coverageRules, executiveNameKeys } from './coverageRules.ts'
import { duplicateRules } from './duplicateRules.ts'
import { checkLinks } from './linkRules.ts'
import { journalRule, meetingLineRule } from './meetingAndJournalRules.ts'
import { frontmatterRule, schemaRules } from './schemaRules.ts'
import { statusRules } from './statusRules.ts'
import { textFacts } from './textFacts.ts'
import { workspaceRules } from './workspaceRules.ts'

/** All that the rules find wrong or doubtful in a memory, each fault once. */
export function evaluateMemoryHealth(
  memory: { documents: MemoryDocument[]; links: LinkResolver },
  facts: WorkspaceFacts,
  now: Date,
): HealthFinding[] {
  // A sorted copy, so that the result does not depend on the order in which files were read and
  // the caller's array stays as it is. The order also decides whose spelling names a missing
  // target.
  const documents = memory.documents.toSorted((a, b) => compareTexts(a.path, b.path))
  const links = checkLinks(documents, memory.links)
  const places = {
    journalFolder: facts.journalFolder,
    byPath: new Map(documents.map((document) => [document.path.toLowerCase(), document])),
    sharedIds: findSharedIds(documents),
  }
  const problems = new Map(facts.diagnostics)
  const executiveNames = executiveNameKeys(documents)
  const { timezone } = facts
  // The day is that of the workspace: at 23:30 UTC on 1 May it is already 2 May in Berlin.
  const today = localDateContext(now, timezone).localDate
  const meetings = { lineCounts: countMeetingLines(documents), timezone, today }

  // Only the rules for single documents skip what is left alone. The links and duplicates get all
  // documents and make that choice themselves.
  const proposals = [
    ...links.proposals,
    ...documents
      .filter((document) => !isLeftAlone(document))
      .flatMap((document) => [
        ...frontmatterRule(document, problems.get(document.path) ?? []),
        ...schemaRules(document),
        ...journalRule(document, places),
        ...meetingLineRule(document, meetings),
        ...statusRules(document, links.linked.has(document), now),
        ...coverageRules(document, memory.links, executiveNames),
      ]),
    ...duplicateRules(documents),
    ...facts.nameClashes.map((paths) => pathCollision(paths, places.byPath)),
    ...workspaceRules(facts),
  ]
  return buildFindings(proposals, now.toISOString())
}

function buildFindings(proposals: Proposal[], now: string) {
  const findings = new Map<string, HealthFinding>()
  for (const proposal of proposals) {
    const finding = buildFinding(proposal, now)
    // The first proposal with a fingerprint wins, so the order of the proposals matters.
    if (!findings.has(finding.fingerprint)) findings.set(finding.fingerprint, finding)
  }
  return [...findings.values()]
}

/**
 * The size on the left is read before the id is added, so equal sizes mean that it was there
 * already. For a, b, a the sizes go 0 to 1, 1 to 2 and 2 to 2, which yields a.
 */
function findSharedIds(documents: MemoryDocument[]) {
  const ids = new Set<string>()
  return new Set(documents.flatMap(({ id }) => (ids.size === ids.add(id).size ? id : [])))
}

/**
 * Counted over all documents, since the line for a meeting stands in another one. An id without a
 * line has no entry, not a zero.
 */
function countMeetingLines(documents: MemoryDocument[]) {
  const counts = new Map<string, number>()
  for (const id of documents.flatMap((document) => textFacts(document).meetingIds))
    counts.set(id, (counts.get(id) ?? 0) + 1)
  return counts
}

/** The paths differ only in the size of letters, so that only one of them is a document here. */
function pathCollision(paths: string[], byPath: Map<string, MemoryDocument>): Proposal {
  // Any of the paths would give the same key, as they differ only in case; there must be at least
  // one.
  const key = paths[0]!.toLowerCase()
  const document = byPath.get(key)
  return {
    ruleId: 'memory.path.portable-collision',
    title: 'Cross-platform path collision',
    explanation: 'These paths collide on a case-insensitive Windows or macOS filesystem.',
    subjects: paths.map((path) => (path === document?.path ? document : { path })),
    evidence: paths.map((path) => evidence('document', path, 'portable path', key)),
    scope: 'active',
    key,
  }
}
