/*
 * Walks through the links of all documents once and sorts those without a target into ambiguous,
 * missing and merely prospective ones. Empty and ambiguous links become proposals at once, one by
 * one. Missing and prospective targets are first collected in maps by key, so that all documents
 * that mention one target share one proposal, which can only be made after the walk. Along the way
 * the set of documents that something links to is filled, which the caller hands to the status
 * rules.
 */
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { scopeOfDocuments } from '../../shared/health/scopeOfDocuments.ts'
import { linkKey } from '../../shared/health/textKeys.ts'
import { isProspective } from '../../shared/memory/documentRoles.ts'
import { isLibraryLink } from '../../shared/memory/isLibraryLink.ts'
import type { LinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { referenceGroupRevision } from '../../shared/node/health/findingIdentity.ts'
import type { HealthFindingScope } from '../../shared/records/memoryHealth.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import { evidence, type Proposal } from './buildFinding.ts'
import { textFacts } from './textFacts.ts'

interface MissingTarget {
  /** As it is written where it was first met. */
  link: string
  /**
   * Each document once, in the order of the walk.
   */
  references: MemoryDocument[]
}

/** Goes through all links once, for the rules that judge them and for those that ask who is linked. */
export function checkLinks(documents: MemoryDocument[], resolver: LinkResolver) {
  const linked = new Set<MemoryDocument>()
  const proposals: Proposal[] = []
  const missing = new Map<string, MissingTarget & { scope: HealthFindingScope }>()
  const prospective = new Map<string, MissingTarget>()

  for (const document of documents) {
    const isChecked = !isLeftAlone(document)
    if (isChecked && textFacts(document).hasEmptyLink) proposals.push(emptyLink(document))
    for (const link of document.links) {
      const target = resolver.resolve(link, document)
      // Comes before the checks below, so that a link from a document that is left alone still
      // counts for its target.
      if (target) linked.add(target)
      if (target || !isChecked || isLibraryLink(link) || isAttachment(link)) continue
      const key = linkKey(link, document.path)
      const candidates = resolver.candidates(link)
      // Stands before the tests for days and placeholders, so several candidates are reported in a
      // prospective document, too.
      if (candidates.length > 1) proposals.push(ambiguousLink(document, link, key, candidates))
      else if (isWebAddress(link) || isDay(key)) continue
      else if (isProspective(document)) {
        if (!isPlaceholder(link, key)) refer(prospective, key, { link, references: [document] })
      } else {
        const scope = scopeOfDocuments([document])
        // The scope is part of the key: a target missed by an active and an archived note gives
        // two proposals.
        refer(missing, `${scope}\0${key}`, { link, references: [document], scope })
      }
    }
  }

  for (const [key, target] of missing) proposals.push(missingTarget(key, target))
  for (const [key, target] of prospective) proposals.push(coverageGap(key, target))
  return { linked, proposals }
}

/**
 * Looking at the last reference is enough, because the walk finishes one document before it starts
 * the next. Links from A, A and B leave A and B. The link that came first keeps its spelling.
 */
function refer<T extends MissingTarget>(targets: Map<string, T>, key: string, target: T) {
  const known = targets.get(key)
  const [document] = target.references
  if (!known) targets.set(key, target)
  else if (known.references.at(-1) !== document) known.references.push(document!)
}

/** Pictures and other files lie beside the memories of many programs, and are none themselves. */
function isAttachment(link: string) {
  return /\.(?:png|jpe?g|gif|svg|webp|heic|pdf|mp[34]|m4a|wav|mov|webm|docx?|xlsx?|pptx?|csv|txt|zip|canvas|base)$/i.test(
    link,
  )
}

function isWebAddress(link: string) {
  return /^\s*https?:\/\//i.test(link)
}

/** Daily notes link to the next day, which has no note yet, and to days that never got one. */
function isDay(key: string) {
  const name = nameOf(key)
  // Nearly all are words, and the schema takes its time to say so.
  return /^\d/.test(name) && calendarDateSchema.safeParse(name).success
}

const placeholderNames = ['', 'name', 'person', 'project', 'meeting', 'note', 'moc']

function isPlaceholder(link: string, key: string) {
  // The names are compared with the last part of the key, the brackets with the link as it was
  // written. `Projects/{{name}}` is passed over, while `Later` is reported.
  return placeholderNames.includes(nameOf(key)) || /\{\{|\}\}|<[^<>]*>|\[[^[\]]+\]/.test(link)
}

function nameOf(key: string) {
  return key.slice(key.lastIndexOf('/') + 1)
}

function emptyLink(document: MemoryDocument): Proposal {
  return {
    ruleId: 'memory.link.empty',
    title: 'Empty memory link',
    explanation: 'An empty wikilink cannot identify a related memory.',
    subjects: [document],
    evidence: [evidence('link', document.path, 'body', 'An empty [[ ]] link')],
  }
}

function ambiguousLink(
  document: MemoryDocument,
  link: string,
  key: string,
  candidates: MemoryDocument[],
): Proposal {
  return {
    ruleId: 'memory.link.ambiguous',
    title: 'Ambiguous memory link',
    explanation:
      'More than one memory can satisfy this link, so related-memory traversal cannot choose safely.',
    subjects: [document, ...candidates.filter((one) => one !== document).slice(0, 20)],
    evidence: [evidence('link', document.path, 'wikilink', link)],
    key,
    linkTarget: link,
    adjudicatable: true,
  }
}

function missingTarget(
  key: string,
  { link, references, scope }: MissingTarget & { scope: HealthFindingScope },
): Proposal {
  const count = references.length
  // The count stays the full one: with 120 references the text says 120 and adds that 100 are
  // shown.
  const rest = count > 100 ? ' The first 100 affected memories are shown.' : ''
  return {
    ruleId: 'memory.link.unresolved',
    title: `Missing memory: ${link}`.slice(0, 300),
    explanation: `${referring(count)} this missing target. Review the target once; Tavrin will not invent a memory or choose a replacement.${rest}`,
    subjects: references,
    evidence: references.slice(0, 100).map(({ path }) => evidence('link', path, 'wikilink', link)),
    scope,
    groupKey: key,
    linkTarget: link,
    referenceCount: count,
    groupRevision: referenceGroupRevision(references),
    adjudicatable: true,
  }
}

/**
 * Unlike a missing target, this one is neither split by scope nor given a revision of its group.
 */
function coverageGap(key: string, { link, references }: MissingTarget): Proposal {
  return {
    ruleId: 'memory.link.coverage-gap',
    title: 'Referenced memory has not been created',
    explanation: `${referring(references.length)} this prospective target. It is an enrichment opportunity, not an integrity defect.`,
    subjects: references,
    evidence: references
      .slice(0, 24)
      .map(({ path }) => evidence('link', path, 'prospective wikilink', link)),
    key,
  }
}

/**
 * Made once, since building a formatter costs far more than using it. It follows the locale of the
 * process, so 1200 may be written with a comma, a point or a space.
 */
const counts = new Intl.NumberFormat()

function referring(count: number) {
  return `${counts.format(count)} ${count === 1 ? 'memory references' : 'memories reference'}`
}
