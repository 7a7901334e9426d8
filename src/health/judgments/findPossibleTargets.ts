/*
 * Ranks documents by how likely they are what a set of health findings points to. Search terms,
 * links and source keys come from the index entries of the documents that the findings are about,
 * while the words of decisions come from the whole texts. Other documents are scored against all
 * of these, and those without any match drop out. The order is the same for the same input, as
 * equal scores are settled by path.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import type {
  DescribedDocument,
  IndexedDocument,
  MemoryDocument,
} from '../../shared/memory/memoryDocument.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import { summarizeRecordFields } from './packAdjudicationEvidence.ts'

/**
 * The expanded run gets fewer candidates, not more.
 */
const most = { normal: 24, expanded: 6 }

/** Words that say nothing about what a document is about. */
const commonTerms = new Set(
  'notes people projects sources archive imported status date owner source sourceid sourcethreadid threadid related true false active'.split(
    ' ',
  ),
)

/**
 * Documents that the findings may mean or belong to, the likeliest first. `texts` are the whole documents
 * that the findings are about.
 */
export function findPossibleTargets(
  findings: HealthFinding[],
  documents: IndexedDocument[],
  { texts, isExpanded }: { texts: MemoryDocument[]; isExpanded: boolean },
) {
  const paths = new Set(findings.flatMap(({ subjects }) => subjects.map(({ path }) => path)))
  const subjects = documents.filter(({ path }) => paths.has(path))
  const terms = termsOf([
    ...findings.map(({ linkTarget = '' }) => linkTarget),
    ...paths,
    ...subjects.flatMap(({ title, links, frontmatter }) => [
      title,
      ...links,
      JSON.stringify(summarizeRecordFields(frontmatter)),
    ]),
  ])
  const linked = new Set(subjects.flatMap(({ links }) => links))
  const sources = subjects.map(({ frontmatter }) => sourceKeys(frontmatter))

  const decided = new Set(termsOf(decisionsOf(findings, texts)))

  const score = (document: IndexedDocument) => {
    const { id, path, title, kind, frontmatter } = document
    const names = [title, path, ...textList(frontmatter.aliases)].join('\n').toLowerCase()
    // A link may hold an id or a path without its ending, so both forms are looked up.
    const isLinked = linked.has(id) || linked.has(path.replace(/\.md$/i, ''))
    const own = sourceKeys(frontmatter)
    // Two documents are related when they share at least one source key.
    const related = own.length
      ? sources.filter((keys) => keys.some((key) => own.includes(key)))
      : []
    // A term counts anywhere within a name, so "port" also matches "report". Decision words below
    // must match a whole word.
    const shared = terms.filter((term) => names.includes(term))
    const namedInDecision =
      kind === 'project' ? termsOf([names]).filter((term) => decided.has(term)) : []
    // A linked project that shares two terms and has one name word in a decision gets 2 + 5 + 20 =
    // 27.
    return shared.length + 5 * namedInDecision.length + 20 * (Number(isLinked) + related.length)
  }
  return documents
    .filter(({ id, path }) => !paths.has(path) && !id.startsWith('system:'))
    .map((document) => ({ document, score: score(document) }))
    .filter((candidate) => candidate.score > 0)
    .sort((a, b) => b.score - a.score || compareTexts(a.document.path, b.document.path))
    .slice(0, isExpanded ? most.expanded : most.normal)
    .map(({ document }) => document)
}

/** What meetings have decided that belongs to no project yet: it may name one in the text alone. */
function decisionsOf(findings: HealthFinding[], texts: MemoryDocument[]) {
  const paths = findings
    .filter(({ ruleId }) => ruleId === 'memory.decision.unpropagated')
    .flatMap(({ subjects }) => subjects.map(({ path }) => path))
  // A section runs up to the next second-level heading. Deeper headings don't split it, because
  // the marks must be followed by a space or tab.
  return texts
    .filter(({ path }) => paths.includes(path))
    .flatMap(({ markdown }) => markdown.split(/^##[ \t]+/m))
    .filter((section) => /^Decisions?\b/i.test(section))
}

function termsOf(texts: string[]) {
  const words = texts
    .join('\n')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
  // Words under three characters go, and with them the empty strings of the split: "2030-05-01"
  // leaves only "2030".
  return [...new Set(words)].filter((word) => word.length > 2 && !commonTerms.has(word))
}

/** What names the message or the thread from which a document was made. */
function sourceKeys(frontmatter: DescribedDocument['frontmatter']) {
  // Short values are left out, as they could be equal by chance.
  return ['sourceId', 'sourceThreadId', 'threadId', 'source']
    .map((field) => frontmatter[field])
    .filter((value) => typeof value === 'string' && value.length >= 8)
}
