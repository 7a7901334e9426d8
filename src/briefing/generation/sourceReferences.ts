import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BriefingEvidence, BriefingSource } from '../../shared/records/briefing.ts'
import { makeBriefingEvidence } from '../evidence/briefingEvidence.ts'

/** Lets what earlier runs of a stage have read count as read by this one. */
export function rebindSources(runId: string, sources: readonly BriefingSource[]) {
  return sources.map(({ opaqueReference, text }) => ({
    opaqueReference: rebindReference(runId, opaqueReference),
    text,
  }))
}

/** The same for what a model cites: it also names the runs of which it has only read. */
export function rebindEvidence(runId: string, evidence: readonly BriefingEvidence[]) {
  return evidence.map((item) => {
    const { kind, url, opaqueReference } = item
    const isPage = kind === 'public' && url && opaqueReference.startsWith('web:')
    return makeBriefingEvidence({
      ...item,
      opaqueReference: isPage
        ? `web:${runId}:${sha256Hex(url)}`
        : rebindReference(runId, opaqueReference),
    })
  })
}

function rebindReference(runId: string, reference: string) {
  // What Tavrin itself has given to the model is no run's.
  if (/^(?:calendar-snapshot|memory|obligation|briefing-cache):/.test(reference)) return reference
  const [, rest = reference] = /^connector:[^:]*:(.*)$/s.exec(reference) ?? []
  return `connector:${runId}:${rest}`.slice(0, 1000)
}
