/*
 * Reads in up to two rounds: the first asks for the URIs of the requested targets, the second for
 * the replacements found for messages that had moved. The answers of both rounds are grouped into
 * threads together, and that grouping decides which ids are settled. What is neither settled nor
 * retired goes back to the caller as a narrowed target with its reason.
 */
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import { groupMailThreads } from '../threads/groupMailThreads.ts'
import { narrowToMessages } from '../threads/planReadTargets.ts'
import {
  makeReadTarget,
  messageIdOfUri,
  messageUri,
  sameProviderId,
  sameResourceUri,
} from '../threads/readTargets.ts'
import type { ConnectorRuns } from './ConnectorRuns.ts'
import { readResource } from './claudeMailTools.ts'
import { findMovedMessages } from './findMovedMessages.ts'
import { type MailReading, notRead, type ReadingRequest, withoutText } from './MailReading.ts'
import { answerWhenComplete, lines, mailReadPreamble } from './mailPrompts.ts'

/** Reads messages of Outlook by their addresses, also those that have got another one meanwhile. */
export async function readOutlookMessages(
  runs: ConnectorRuns,
  request: ReadingRequest,
): Promise<MailReading> {
  const { account, known, bodies, targets, readOnceMessageIds: withoutAnyText } = request
  const prompt = lines(
    mailReadPreamble,
    `Read only the supplied messages of ${account.address}, received and sent, with the planned read_resource calls. Do not rescan the inbox. An explicit null body is a terminal unavailable-body result, not a reason to repeat the lookup.`,
    answerWhenComplete,
  )
  // Drops repeated URIs, so an address shared by two targets costs one call.
  const plan = (uris: readonly string[]) =>
    [...new Set(uris)].map((uri) => ({ toolName: readResource, input: { uri } }))
  const first = await runs.readPlanned(
    { ...request, prompt },
    plan(targets.flatMap(resourceUrisOf)),
  )
  // When the first run as a whole has failed, nothing is searched for. The empty result lets the
  // code below go on without a special case, and the answers that did arrive are still grouped.
  const moved = first.failure
    ? { replacements: [], retiredIds: [], failure: undefined }
    : await findMovedMessages(runs, request, first)
  const { replacements } = moved
  const second =
    replacements.length > 0
      ? await runs.readPlanned(
          { ...request, prompt: movedPrompt, retryAttempt: true },
          plan(replacements.map(({ uri }) => uri)),
        )
      : undefined

  const observed = [...first.observed, ...(second?.observed ?? [])]
  const readFailures = [...first.readFailures, ...(second?.readFailures ?? [])]
  const found = await groupMailThreads(observed, account, {
    known: known.map(({ thread }) => thread),
    bodiesOnly: true,
    verifiedRead: true,
    withoutText: withoutAnyText,
    bodies,
  })
  const isRead = (id: string) => found.settledMessageIds.some((its) => sameProviderId(its, id))
  // Under its old id, a message that was moved would stay unread for ever.
  const oldIds = replacements
    .filter(({ uri }) => isRead(messageIdOfUri(uri) ?? ''))
    .map(({ messageId }) => messageId)
  const drafts = found.retiredTargets.flatMap(({ messageIds }) => messageIds)
  // An id needs no more reading when its text is settled, its replacement was read, the grouping
  // retired it, or the search for moved messages did.
  const done = [...found.settledMessageIds, ...oldIds, ...drafts, ...moved.retiredIds]
  const isDone = (id: string) => done.some((its) => sameProviderId(its, id))
  // A recorded failure of this very URI goes first. Without one, an answer that came but did not
  // settle the message gives withoutText, and no answer at all gives notRead.
  const explain = (id: string): SourceFailure => {
    const names = ({ input }: { input: Record<string, unknown> }) =>
      sameResourceUri(`${input.uri}`, messageUri(id))
    const failure = readFailures.find(names)?.failure
    return failure ?? (observed.some(names) ? withoutText : notRead)
  }
  // The earliest failure is reported, next to whatever was read in spite of it. A target of three
  // messages with one left undone comes back with that one id only.
  return {
    threads: found.threads,
    readMessageIds: [...found.settledMessageIds, ...oldIds],
    retiredTargets: [
      ...found.retiredTargets,
      ...moved.retiredIds.map((id) => makeReadTarget(null, [id])),
    ],
    unfinishedReads: targets.flatMap((target) =>
      target.messageIds
        .filter((id) => !isDone(id))
        .map((id) => ({ target: narrowToMessages(target, [id]), failure: explain(id) })),
    ),
    failure: first.failure ?? moved.failure ?? second?.failure,
  }
}

const movedPrompt = lines(
  mailReadPreamble,
  'Outlook returned replacement resource URIs for the exact saved messages below. Call read_resource once for every supplied resourceUri. Do not search, construct another URI, switch accounts, or stop after discovering the tool. These replacements were matched by exact account, sender, subject, and timestamp. Fetch substantive content when available. Do not transcribe mail.',
  answerWhenComplete,
)

/** As the connector gave them, which may name another mailbox; else made from the ids. */
function resourceUrisOf({ messageIds, resourceUris = [] }: MailReadTarget) {
  // With ids a and b and a URI given only for a, the result is that URI followed by one made for
  // b.
  const missing = messageIds.filter(
    (id) => !resourceUris.some((uri) => sameResourceUri(uri, messageUri(id))),
  )
  return [...resourceUris, ...missing.map(messageUri)]
}
