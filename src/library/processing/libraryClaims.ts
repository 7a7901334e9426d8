import { asMap } from '../../shared/asMap.ts'
import type { Frontmatter } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type {
  ContentLocator,
  LibraryCitation,
  PromotionProposal,
} from '../../shared/records/library.ts'
import { locatorLabel } from '../locatorLabel.ts'
import { plainLine } from '../plainLine.ts'

/** A fact in the front matter of a memory, with the place that it comes from. */
export interface LibraryClaim {
  key: string
  value: string
  claim: string
  citation: object
}

const heading = '## Evidence-backed facts'

/** The form in which titles and facts are compared. */
export function normalizeClaimText(text: string) {
  return text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLocaleLowerCase()
}

/** Two facts with the same key speak of the same thing. */
export function claimKey({ subject, predicate }: Pick<PromotionProposal, 'subject' | 'predicate'>) {
  return sha256Hex(`${normalizeClaimText(subject)}\0${normalizeClaimText(predicate)}`)
}

export function readClaims({ libraryClaims }: Frontmatter): LibraryClaim[] {
  return Array.isArray(libraryClaims) ? libraryClaims.filter(isClaim) : []
}

/** The fields by which a memory knows its facts, with one more. */
export function claimFields(frontmatter: Frontmatter, claim: LibraryClaim): Frontmatter {
  const { evidence } = frontmatter
  return {
    artifactRole: 'canonical',
    lifecycle: 'active',
    libraryClaims: [...readClaims(frontmatter), claim],
    evidence: [...(Array.isArray(evidence) ? evidence : []), claim.citation],
    updatedAt: new Date().toISOString(),
  }
}

export function statesClaim(markdown: string, claim: string) {
  const text = normalizeClaimText(markdown)
  return [claim, plainLine(claim)].some((form) => text.includes(normalizeClaimText(form)))
}

export function withFact(markdown: string, claim: string, citation: LibraryCitation) {
  const parts = [markdown.trimEnd(), heading, evidenceFactLine(claim, citation)]
  if (markdown.includes(heading)) parts.splice(1, 1)
  return `${parts.join('\n\n')}\n`
}

function evidenceFactLine(claim: string, { itemId, locator, sourceRevisionHash }: LibraryCitation) {
  const place = plainLine(citationLocatorLabel(locator))
  const revision = sourceRevisionHash.slice(0, 12)
  return `- ${plainLine(claim)} [[library:${itemId}|source]] (${place}, revision \`${revision}\`)`
}

/** Nobody looks for a sentence in a film by the millisecond. */
export function citationLocatorLabel(locator: ContentLocator) {
  if (locator.kind !== 'time-range') return locatorLabel(locator)
  const [start, end] = [locator.startMs, locator.endMs].map((ms) => Math.floor(ms / 1000))
  return `${start}-${end}s`
}

function isClaim(entry: unknown): entry is LibraryClaim {
  const { key, value, claim, citation } = asMap(entry) ?? {}
  const texts = [key, value, claim]
  return texts.every((text) => typeof text === 'string') && asMap(citation) !== undefined
}
