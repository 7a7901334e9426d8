import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type { AssertionFinding } from '../shared/records/memoryHealth.ts'

interface WrittenText {
  runId: string
  toolName: string
  /** The document written. */
  targetKey: string
  /** Null for a new memory. */
  currentMarkdown: string | null
  proposedMarkdown: string
}

interface AssertionRule {
  id: string
  pattern: RegExp
  /** Says how far the statement reaches, which makes it a fair one. */
  exclusion?: RegExp
  /** Doubtful even with a source. */
  always?: true
}

const rules: AssertionRule[] = [
  {
    id: 'assertion.finding-count-without-run',
    pattern:
      /(?<!\d,)\b\d[\d,]*(?:\.\d+)?\s+(?:findings?|issues?|records?|memories|people|projects)\b/i,
  },
  {
    id: 'assertion.unscoped-absolute',
    pattern: /\b(?:none|never|always|every|everyone|everything|all)\b/i,
    exclusion:
      /\b(?:in|across|within)\s+(?:the\s+)?(?:records?|files?|sources?)\s+(?:reviewed|checked|dated|from)\b/i,
  },
  {
    id: 'assertion.status-is-not-proof',
    pattern:
      /\b(?:(?:was|is|has been|were)\s+(?:sent|paid|completed|booked|scheduled|delivered|approved|cancell?ed)|occurred|happened)\b/i,
  },
  {
    id: 'assertion.rule-without-source',
    pattern:
      /\b(?:policy|protocol|rule|standing authority)\s+(?:says|states|requires|prohibits|allows)\b/i,
  },
  {
    id: 'assertion.superlative',
    pattern:
      /\b(?:best|worst|largest|smallest|fastest|slowest|most important|least important|only viable)\b/i,
    always: true,
  },
  {
    id: 'assertion.unsourced-figure',
    pattern: /[$€£]\s?\d|\b\d+(?:\.\d+)?\s?%/,
  },
  {
    id: 'assertion.generated-summary-only',
    pattern: /\b(?:Now\.md|generated summary|dashboard summary)\b/i,
  },
]

// None reaches past the next bracket: a text full of them would take minutes.
const sourceMarker =
  /\[\[[^[\]]+\]\]|\[[^[\]]*\]\([^[)]*\)|\b(?:source|evidence|receipt|health run)\s*:/i

/**
 * What the assistant states in a text that it writes without saying where it comes from. Only the
 * paragraphs that it adds or changes count.
 */
export function inspectAssertions(written: WrittenText): AssertionFinding[] {
  const { runId, toolName, targetKey } = written
  const occurredAt = new Date().toISOString()
  return changedBlocks(written).flatMap((block, index) => {
    const excerpt = evenSpace(block).slice(0, 240)
    const hasSource = sourceMarker.test(block)
    return rules
      .filter(({ pattern, exclusion, always }) => {
        return pattern.test(block) && !exclusion?.test(block) && (always || !hasSource)
      })
      .map(({ id: ruleId }) => ({
        schemaVersion: 1,
        findingId: sha256Hex([runId, toolName, targetKey, ruleId, index, excerpt].join('\0')),
        severity: 'check',
        ruleId,
        pointer: `changed block ${index + 1}`,
        excerpt,
        runId,
        toolName,
        targetKey: targetKey.slice(0, 1000),
        disposition: 'recorded',
        occurredAt,
      }))
  })
}

/** A paragraph that was moved is not new, as long as the old text had as many of it. */
function changedBlocks({ currentMarkdown, proposedMarkdown }: WrittenText) {
  const known = new Map<string, number>()
  for (const block of blocksOf(currentMarkdown ?? '')) {
    const key = evenSpace(block).toLowerCase()
    known.set(key, (known.get(key) ?? 0) + 1)
  }
  return blocksOf(proposedMarkdown).filter((block) => {
    const key = evenSpace(block).toLowerCase()
    const left = known.get(key) ?? 0
    known.set(key, left - 1)
    return left <= 0
  })
}

function blocksOf(text: string) {
  return text
    .replaceAll('\r\n', '\n')
    .split(/\n{2,}/)
    .map((block) => block.trim())
    .filter(Boolean)
}

function evenSpace(text: string) {
  return text.replace(/\s+/g, ' ').trim()
}
