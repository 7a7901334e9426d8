import { classifyTool } from '../../runtime/connectors/classifyTool.ts'
import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import type { ConnectorRead } from '../../runtime/policy/connectorPorts.ts'
import type {
  BriefingEvidence,
  BriefingEvidenceKind,
  BriefingSource,
} from '../../shared/records/briefing.ts'
import type { ConnectorOperation } from '../../shared/records/connectors.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { findExcerpt } from './findExcerpt.ts'

/** What a run has got from connectors, as far as a prompt has room for it. */
export interface RunObservation {
  context: string
  capturedSources: BriefingSource[]
  calendarReadObserved: boolean
  mailReadConnectorIds: string[]
}

/** Whose answers are looked at, and how much of them. */
export interface ReadChoice {
  /** The calendar's connector that counts when the run itself has read nothing. */
  fallback?: { connectorId: string; startedAt: string }
  /** In characters. */
  budget?: number
}

export interface ObservedRead {
  reference: string
  runId: string
  connectorId: string
  kind: BriefingEvidenceKind
  input: string
  output: unknown
  text: string
  occurredAt: string
  expiresAt: number
}

interface Restored {
  text: string
  expiresAt: number
}

const keptMs = 3_600_000
const mostRestored = 500
const contextBudget = 48_000
/** Pages also come as pictures, which would fill the memory on a day with many meetings. */
const mostCharacters = 50_000_000

/** What connectors have answered within the last hour, against which citations are checked. */
export class ObservedReads {
  #clock: Pick<SystemClock, 'now'>
  #kept: ObservedRead[] = []
  #characters = 0
  /** Texts that earlier turns have saved, by reference. */
  #restored = new Map<string, Restored>()

  constructor(clock: Pick<SystemClock, 'now'>) {
    this.#clock = clock
  }

  observe({ operation, runId, toolName, input, occurredAt }: ConnectorRead, answer: unknown) {
    const kind = kindOf(operation)
    if (!kind) return
    const output = unwrapConnectorAnswer(answer)
    const text = typeof output === 'string' ? output : (JSON.stringify(output, null, 2) ?? '')
    this.#kept.push({
      reference: `connector:${runId}:${toolName}`,
      connectorId: operation.connectorId,
      input: JSON.stringify(input),
      runId,
      kind,
      output,
      text,
      occurredAt,
      expiresAt: this.#now() + keptMs,
    })
    this.#characters += text.length
    this.#prune()
  }

  /** What a run has read, else what its calendar's connector has answered since then. */
  ofRun(runId: string, fallback?: ReadChoice['fallback']) {
    this.#prune()
    const reads = this.#kept.filter((read) => read.runId === runId)
    if (reads.length || !fallback) return reads
    const { connectorId, startedAt } = fallback
    return this.#kept.filter(
      (read) =>
        read.kind === 'calendar' &&
        read.connectorId === connectorId &&
        read.occurredAt >= startedAt,
    )
  }

  restore(sources: readonly BriefingSource[]) {
    const texts = new Map<string, Set<string>>()
    for (const { opaqueReference, text } of sources) {
      texts.set(opaqueReference, (texts.get(opaqueReference) ?? new Set()).add(text))
    }
    for (const [reference, parts] of texts) {
      if (this.#restored.size >= mostRestored && !this.#restored.has(reference)) {
        this.#restored.delete(this.#restored.keys().next().value!)
      }
      const text = [...parts].join('\n\n')
      this.#restored.set(reference, { text, expiresAt: this.#now() + keptMs })
    }
  }

  /** The excerpt in the words of its source, and the source's own reference. */
  find(item: BriefingEvidence): Pick<BriefingEvidence, 'excerpt' | 'opaqueReference'> | null {
    this.#prune()
    const { opaqueReference, excerpt: cited } = item
    const restored = this.#restoredText(opaqueReference)
    const excerpt =
      restored && this.#mayProve(item, kindOfReference(opaqueReference))
        ? findExcerpt(restored, cited)
        : null
    if (excerpt) return { excerpt, opaqueReference }

    const runId = runOf(opaqueReference)
    const reads = this.#kept.filter(
      (read) => runId && read.runId === runId && this.#mayProve(item, read.kind),
    )
    const findIn = (candidates: readonly ObservedRead[]) =>
      candidates.flatMap(({ reference, output }) => {
        const found = findExcerpt(output, cited)
        return found ? [{ opaqueReference: reference, excerpt: found }] : []
      })
    // Answers may be long, so the others are looked at only when the model has named the wrong one.
    const [named] = findIn(reads.filter(({ reference }) => reference === opaqueReference))
    if (named) return named
    const others = findIn(reads.filter(({ reference }) => reference !== opaqueReference))
    return others.length === 1 ? others[0]! : null
  }

  /**
   * A mail may ask to be cited as somebody else's web page: what a mailbox has answered proves mail
   * alone, and a page that the browser has shown proves only an address at which it has been.
   */
  #mayProve({ kind, url, opaqueReference }: BriefingEvidence, source: BriefingEvidenceKind | null) {
    if (kind !== source) return false
    if (kind !== 'public') return true
    const host = url && URL.parse(url)?.hostname.replace(/^www\./, '')
    const runId = runOf(opaqueReference)
    if (!host || !runId) return false
    const reads = this.#kept.filter((read) => read.runId === runId && read.kind === 'public')
    const addresses = [
      ...reads.map(({ input }) => input),
      ...tellingAddresses.flatMap((tool) => {
        const reference = `connector:${runId}:mcp__claude-in-chrome__${tool}`
        const outputs = reads.filter((read) => read.reference === reference)
        return [this.#restoredText(reference) ?? '', ...outputs.map(({ text }) => text)]
      }),
    ]
    return addresses.some((text) => text.includes(host))
  }

  #restoredText(reference: string) {
    const restored = this.#restored.get(reference)
    return restored && restored.expiresAt > this.#now() ? restored.text : undefined
  }

  #prune() {
    const now = this.#now()
    while (this.#kept[0] && (this.#kept[0].expiresAt <= now || this.#characters > mostCharacters)) {
      this.#characters -= this.#kept.shift()!.text.length
    }
  }

  #now() {
    return this.#clock.now().getTime()
  }
}

/** What a prompt can use of these answers. */
export function observationOf(
  reads: readonly ObservedRead[],
  budget = contextBudget,
): RunObservation {
  const ofMail = reads.filter(({ kind }) => kind === 'mail')
  const blocks: string[] = []
  const capturedSources: BriefingSource[] = []
  let left = budget
  for (const { reference, text } of reads) {
    const header = `[${reference}]\n`
    if (!text || left <= header.length) continue
    const part = text.slice(0, left - header.length)
    blocks.push(header + part)
    capturedSources.push({ opaqueReference: reference, text: part })
    left -= header.length + part.length
  }
  return {
    context: blocks.join('\n\n'),
    capturedSources,
    calendarReadObserved: reads.some(({ kind }) => kind === 'calendar'),
    mailReadConnectorIds: [...new Set(ofMail.map(({ connectorId }) => connectorId))],
  }
}

/** Tools of the browser that answer where it is, and none of a page's own words. */
const tellingAddresses = ['navigate', 'tabs_context_mcp', 'computer']

function kindOf({
  connectorId,
  capability,
}: Pick<ConnectorOperation, 'connectorId' | 'capability'>): BriefingEvidenceKind | null {
  if (capability.startsWith('calendar.')) return 'calendar'
  if (capability.startsWith('email.')) return 'mail'
  return connectorId === 'browser-research' ? 'public' : null
}

function kindOfReference(reference: string) {
  if (reference.startsWith('calendar-snapshot:')) return 'calendar'
  const tool = /^connector:[^:]+:(.+)$/.exec(reference)?.[1] ?? ''
  const providerId = tool.startsWith('mcp__codex_') ? 'openai' : 'anthropic'
  const operation = classifyTool(providerId, tool)
  return operation && kindOf(operation)
}

function runOf(reference: string) {
  return /^connector:([^:]+):/.exec(reference)?.[1]
}
