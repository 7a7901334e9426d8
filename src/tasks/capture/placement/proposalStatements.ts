import { findQuote, foldQuote } from '../../../shared/findQuote.ts'
import { findStatement, ownLines, type Statement } from '../../StatementFingerprints.ts'
import type {
  CaptureObservation,
  CaptureProposal,
  CaptureReviewedReady,
} from '../captureRecords.ts'
import { matchingObservations, sourceIdentity } from '../observations.ts'

type ProposalStatements = CaptureReviewedReady['statements'][number]

interface Evidence {
  observations: readonly CaptureObservation[]
  /** The whole of which an observation is a part. */
  wholeOf(observation: CaptureObservation): CaptureObservation
}

/**
 * Where each source says what a proposal quotes. It takes the whole source: who quotes a promise in a
 * later mail makes no new one.
 */
export function proposalStatements(
  proposal: CaptureProposal,
  { observations, wholeOf }: Evidence,
): ProposalStatements {
  const found = new Map<string, Statement>()
  for (const observation of matchingObservations(proposal, observations)) {
    const source = sourceIdentity(observation)
    if (source && !found.has(source)) found.set(source, statementIn(proposal, wholeOf(observation)))
  }
  return [...found].map(([source, statement]) => ({ source, ...statement }))
}

/**
 * Whether mails only repeat it, and have done so since the first that was read: it was promised before
 * the time of this pass, and captured then. A mail that could not be read may still be its origin.
 */
export function isOnlyRepeated(proposal: CaptureProposal, { observations, wholeOf }: Evidence) {
  const supporting = matchingObservations(proposal, observations).map(wholeOf)
  return (
    supporting.length > 0 &&
    supporting.every(
      ({ evidenceTemplate, segments, contextComplete }) =>
        evidenceTemplate?.kind === 'email' &&
        contextComplete !== false &&
        segments?.every(({ content }) => findQuote(ownLines(content), proposal.quote) === null),
    )
  )
}

export function statementIn(proposal: CaptureProposal, observation: CaptureObservation): Statement {
  const { evidenceTemplate: evidence, output, segments } = observation
  const content = typeof output === 'string' ? output : JSON.stringify(output)
  const statement =
    evidence && findStatement(proposal.quote, { evidence, content, ...(segments && { segments }) })
  return statement ?? plainStatement(proposal)
}

/** Of what only a tool's answer says. */
function plainStatement({ quote, sourceOccurredAt }: CaptureProposal): Statement {
  return {
    sentence: foldQuote(quote),
    origin: new Date(sourceOccurredAt).toISOString().slice(0, 16),
  }
}
