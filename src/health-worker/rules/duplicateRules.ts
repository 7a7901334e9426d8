import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { titleKey } from '../../shared/health/textKeys.ts'
import { duplicateCombineBlocker } from '../../shared/memory/duplicateCombineBlocker.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { evidence, type Proposal } from './buildFinding.ts'
import { normalizedText } from './textFacts.ts'

export function duplicateRules(documents: MemoryDocument[]): Proposal[] {
  const comparable = documents.filter((document) => isComparable(document) && ownerKey(document))
  return [
    // Even those that are left alone: none of two documents with one id can be read.
    ...groupBy(documents, ({ id }) => id).map(([id, group]) => duplicateId(id, group)),
    ...groupBy(comparable, beginning)
      .flatMap(([, group]) =>
        groupBy(group, (document) => `${ownerKey(document)}\0${bodyDigest(document)}`),
      )
      .map(([key, group]) => exactDuplicate(key, group)),
    ...groupBy(comparable, (document) => `${ownerKey(document)}\0${titleKey(document.title)}`)
      .filter(([, group]) => new Set(group.map(textBeforeRelations)).size > 1)
      .map(([key, group]) => likelyDuplicate(key, group)),
  ]
}

/**
 * A note that stands for a missing page is no copy of the page that somebody writes at last: that one
 * would go to the trash.
 */
function isComparable(document: MemoryDocument) {
  return !isLeftAlone(document) && document.frontmatter.recoveredReference === undefined
}

/**
 * Only documents with one such key can be copies of each other. Meetings never are, for a weekly one
 * has one title and often one agenda, nor are the journals of different days.
 */
function ownerKey({ kind, frontmatter: { date } }: MemoryDocument) {
  if (kind === 'meeting') return undefined
  if (kind !== 'journal') return kind
  return typeof date === 'string' && date.trim() ? `${kind}\0${date}` : undefined
}

const digests = new WeakMap<MemoryDocument, string>()

function bodyDigest(document: MemoryDocument) {
  const known = digests.get(document)
  if (known) return known
  const digest = sha256Hex(normalizedText(document.markdown))
  digests.set(document, digest)
  return digest
}

/**
 * Without the links that memory health adds at the end: two plans that have just been begun alike would
 * otherwise be combined as soon as one of them has got such a link.
 */
function textBeforeRelations({ markdown }: MemoryDocument) {
  // Without the look back, a long row of empty lines would be searched from each of them.
  return normalizedText(markdown).replace(/(?:(?<!\s)\s+## Related\n\n- \[\[[^\]\n]+\]\])+$/, '')
}

/** Few texts begin alike, so that the others need not be compared. */
function beginning({ markdown }: MemoryDocument) {
  let letters = ''
  for (const [word] of markdown.matchAll(/\S+/g)) {
    letters += word
    if (letters.length >= 64) break
  }
  return letters.slice(0, 64) || undefined
}

function duplicateId(id: string, subjects: MemoryDocument[]): Proposal {
  return {
    ruleId: 'memory.id.duplicate',
    title: 'Duplicate stable memory ID',
    explanation: 'Multiple files claim the same stable ID, making ID-based reads ambiguous.',
    subjects,
    evidence: subjects.map(({ path }) => evidence('frontmatter', path, 'id', id)),
    key: id,
    // What is left alone is the user's to settle, not the AI's.
    adjudicatable: !subjects.some(isLeftAlone),
  }
}

function exactDuplicate(key: string, subjects: MemoryDocument[]): Proposal {
  const blocker = duplicateCombineBlocker(subjects)
  const areCopies = areObviousCopies(subjects)
  return {
    ruleId: 'memory.content.exact-duplicate',
    title: 'Byte-equivalent memory content',
    explanation:
      blocker ??
      (areCopies
        ? 'Identical copies can be combined automatically. Import history and references are preserved, and the repair can be undone.'
        : 'These memories have the same text, but each may be needed where it is. Combine them only if they are copies.'),
    subjects,
    evidence: subjects.map((document) =>
      evidence('document', document.path, 'normalized body hash', bodyDigest(document)),
    ),
    key,
    fixId: blocker || !areCopies ? null : 'consolidate-exact-duplicates',
    adjudicatable: areCopies,
  }
}

/**
 * A checklist in three project folders is no copy, nor are the invoices of two months or the plans of
 * two weeks that are still alike. Copies have one name, but for what programs add to it: a bare number
 * is the user's, who has just begun "Offsite 2028".
 */
function areObviousCopies(documents: MemoryDocument[]) {
  const names = documents.map(({ path }) => nameWithoutCopyMark(path))
  const shortest = names.reduce((a, b) => (b.length < a.length ? b : a))
  const isOneName = names.every(
    // No program gets as far as 12, but "Sprint (12)" is the user's.
    (name) => name.replace(/ ?\(\d\)$/, '') === shortest || name === shortest,
  )
  const folders = new Set(documents.map(({ path }) => path.slice(0, path.lastIndexOf('/') + 1)))
  const originals = documents.filter(({ path }) => !/\(imported [^/]*$/.test(path))
  return isOneName && (folders.size === 1 || originals.length === 1)
}

/** "Plan (imported 1)", "Plan (Ada's conflicted copy 2030-05-01)", "Plan - Copy (2)", "Plan copy 2". */
function nameWithoutCopyMark(path: string) {
  const name = path.slice(path.lastIndexOf('/') + 1).replace(/\.md$/i, '')
  const mark =
    /(?: \([^()]*\b(?:imported|copy)\b[^()]*\)| (?:- )?copy(?: \(?\d+\)?)?|\.sync-conflict-[\w-]+)$/i
  return name.replace(mark, '').toLowerCase()
}

function likelyDuplicate(key: string, subjects: MemoryDocument[]): Proposal {
  return {
    ruleId: 'memory.content.likely-duplicate',
    title: 'Memories may describe the same owner',
    explanation: 'The records share a type and normalized title but contain different material.',
    subjects,
    evidence: subjects.map(({ path, title }) => evidence('document', path, 'title', title)),
    key,
    adjudicatable: true,
  }
}

/** The groups of two and more. */
function groupBy(
  documents: MemoryDocument[],
  keyOf: (document: MemoryDocument) => string | undefined,
) {
  const groups = new Map<string, MemoryDocument[]>()
  for (const document of documents) {
    const key = keyOf(document)
    if (key === undefined) continue
    const group = groups.get(key)
    if (group) group.push(document)
    else groups.set(key, [document])
  }
  return [...groups].filter(([, group]) => group.length > 1)
}
