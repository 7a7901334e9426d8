/*
 * Proposes findings for two gaps: meeting attendees without a person document, and active projects
 * that lack an owner or a next step. The kind of the document chooses the check, and other
 * documents yield nothing. The names that executiveNameKeys draws from the identity documents are
 * passed over among the attendees.
 */
import { titleKey } from '../../shared/health/textKeys.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import type { LinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { identityFile } from '../../shared/memory/workspaceLayout.ts'
import { evidence, type Proposal } from './buildFinding.ts'
import { statusText } from './statusRules.ts'
import { textFacts } from './textFacts.ts'

/** What is missing for a briefing, and worth adding. */
export function coverageRules(
  document: MemoryDocument,
  resolver: LinkResolver,
  executiveNames: Set<string>,
): Proposal[] {
  if (document.kind === 'meeting') return unknownAttendees(document, resolver, executiveNames)
  return document.kind === 'project' && statusText(document) === 'active'
    ? incompleteProject(document)
    : []
}

function unknownAttendees(
  meeting: MemoryDocument,
  resolver: LinkResolver,
  executiveNames: Set<string>,
) {
  // The first word is tried as well, since the set holds first names beside full ones.
  const isExecutive = (key: string) =>
    executiveNames.has(key) || executiveNames.has(key.split(' ', 1)[0]!)
  const seen = new Set<string>()
  const proposals: Proposal[] = []
  for (const entry of textList(meeting.frontmatter.attendees)) {
    const name = cleanName(entry)
    const key = titleKey(name)
    // A name listed twice in a meeting gives one finding, and links are resolved only for names
    // that pass these tests.
    if (seen.has(key) || isExecutive(key) || !isPersonLike(name)) continue
    seen.add(key)
    // The entry is tried as written, and the cleaned name only if that finds nothing. A document
    // of another kind does not settle the matter.
    const person = resolver.resolve(entry, meeting) ?? resolver.resolve(name, meeting)
    if (person?.kind === 'person') continue
    proposals.push({
      ruleId: 'memory.coverage.attendee-person',
      title: 'Attendee has no resolvable Person memory',
      explanation: 'The attendee is named, but no matching Person record was found.',
      subjects: [meeting],
      evidence: [evidence('frontmatter', meeting.path, 'attendees', entry)],
      key,
    })
  }
  return proposals
}

/** The name without the bullet and the role around it: "- Dana Reyes (CFO)". */
function cleanName(entry: string) {
  // The lookbehinds let a match begin only at the start of a run of spaces, so a long run isn't
  // tried again from each space in it.
  return entry
    .trim()
    .replace(/^[-*]\s*/, '')
    .replace(/(?<!\s)\s+\(.*$/s, '')
    .replace(/(?<!\s)\s+[—–]\s+(?:guest|observer|not speaking|facilitator).*$/is, '')
    .trim()
}

const groupWords =
  /\b(?:attendees?|participants?|members?|others?|team|group|guests?|unknown|tbd|not speaking)\b/i

/**
 * "Dana" is too short, "Sales team" holds a group word, and in "Room 4" the second word does not
 * begin with a letter, so all three are passed over.
 */
function isPersonLike(name: string) {
  const words = name.split(/\s+/)
  return (
    words.length >= 2 &&
    words.length <= 6 &&
    words.every((word) => /^\p{L}[\p{L}\p{M}.'’-]*$/u.test(word)) &&
    !groupWords.test(name)
  )
}

function incompleteProject(project: MemoryDocument): Proposal[] {
  const { path, frontmatter } = project
  const { owner, nextStep } = frontmatter
  const hasOwner = typeof owner === 'string' && owner.trim() !== ''
  // A second-level heading such as "Next steps" does as well as the field.
  const hasNextStep =
    typeof nextStep === 'string' ||
    textFacts(project).headings.some(
      ({ rank, text }) => rank === 2 && /^Next (?:step|action)s?\b/.test(text),
    )
  // One gap is enough for a finding, and the evidence tells which of the two it is.
  if (hasOwner && hasNextStep) return []
  const text = `owner ${hasOwner ? 'present' : 'missing'}; next step ${hasNextStep ? 'present' : 'missing'}`
  return [
    {
      ruleId: 'memory.coverage.project-operability',
      title: 'Active project needs an owner or next step',
      explanation:
        'An active Project should identify both an owner and a next step before it can drive an executive briefing.',
      subjects: [project],
      evidence: [evidence('frontmatter', path, 'owner / next step', text)],
    },
  ]
}

/** How meetings may name the user, who needs no page among the people. */
export function executiveNameKeys(documents: MemoryDocument[]) {
  const names = documents
    .filter(isIdentity)
    .flatMap(({ frontmatter, markdown }) => [
      ...textList(frontmatter.executiveName),
      /^-\s*Executive:(.*)$/im.exec(markdown)?.[1] ?? '',
    ])
  // Each name gives its full key and the first word of it; empty keys are dropped.
  const keys = names.map(titleKey).flatMap((key) => [key, key.split(' ', 1)[0]!])
  return new Set(keys.filter(Boolean))
}

/**
 * Any one sign suffices. The slash before the path lets a file at the top match, while a longer
 * name with the same ending does not.
 */
function isIdentity({ id, path, frontmatter }: MemoryDocument) {
  return (
    frontmatter.contextKind === 'identity' ||
    id === 'tav-identity' ||
    `/${path}`.toLowerCase().endsWith(`/${identityFile}`)
  )
}
