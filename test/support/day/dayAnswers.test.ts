/*
 * Checks the answers of the whole day against the contracts of their channels. Each request is
 * parsed by its contract first, then the answer to it is parsed as a response. All requests go to
 * one set of answers, one after the other, so changes add up. Channels that need no particular
 * request are asked a second time at the end, when the changes have been made.
 */
import { expect, test } from 'vitest'
import {
  ChannelContract,
  type RequestChannel,
  type RequestInput,
} from '../../../src/shared/contract/ChannelContract.ts'
import { defaultLinkedInMessagesState } from '../../../src/shared/records/linkedIn.ts'
import { makeNewTask } from '../makeTasks.ts'
import { dayAnswers } from './dayAnswers.ts'
import { at, digest } from './facts.ts'
import { linkedInMessages } from './linkedIn.ts'
import { threads } from './mail.ts'
import { decisions } from './routines.ts'
import { suggestions, tasks } from './tasks.ts'

/**
 * These values come from the same records that the answers are built from, so the ids in the
 * requests below exist.
 */
const [{ obligationId, revision, sources }] = tasks as [(typeof tasks)[number]]
const task = { obligationId, expectedRevision: revision }
/**
 * Two different suggestions are needed, since one is resolved and the other is edited and
 * accepted.
 */
const [first, second] = suggestions.map(({ candidateId }) => candidateId) as [string, string]
const { threadId } = threads[0]!.thread
/**
 * The first thread is left out because generating a reply gives it a draft during the test. An
 * edit there with null as the expected revision would then end in a conflict.
 */
const withoutDraft = threads.find(({ thread, draft }) => thread.threadId !== threadId && !draft)!
  .thread.threadId
const { evidence } = linkedInMessages.accounts[0]!.threads[0]!
const week = { from: at('monday'), to: at('monday+7') }
const today = { localDate: at('today') }
const quote = { obligationId, sourceId: sources[0]!.sourceId }
const { decisionId } = decisions[0]!

/** What the window asks, where the request says something. */
const requests: { [C in RequestChannel]?: RequestInput<C> } = {
  'briefing.get': today,
  'briefing.evidence': { ...today, evidenceId: 'loan-offer' },
  'briefing.viewed': { ...today, revision },
  'calendar.get': week,
  'calendar.open': { range: week, eventKey: 'any', target: 'join' },
  'email.thread.get': { threadId },
  'email.thread.read': { threadId },
  'email.thread.dismiss': { threadId, dismissed: true },
  'email.thread.open': { threadId },
  'email.draft.generate': { threadId, mode: 'reply' },
  // Of a mail without a draft, whose revision would have to be named.
  'email.draft.edit': {
    threadId: withoutDraft,
    expectedRevision: null,
    body: 'Yes',
    mode: 'reply-all',
  },
  'email.draft.save': { threadId, expectedRevision: 'any' },
  'linkedin.status': { refresh: false },
  'linkedin.open': { url: null },
  'linkedin.configure': defaultLinkedInMessagesState().settings,
  'linkedin.edit': {
    account: 'any',
    url: evidence.url,
    expectedRevision: 0,
    sourceRevision: 'any',
    action: 'done',
  },
  'linkedin.content.status': { refresh: false },
  'linkedin.content.open': { url: null },
  'obligations.get': { obligationId },
  'obligations.create': makeNewTask({ text: 'Call' }),
  'obligations.update': { ...task, patch: { text: 'Call twice' } },
  'obligations.complete': task,
  'obligations.reopen': task,
  'obligations.dismiss': task,
  'obligations.review.today.resolve': { candidateIds: [first], disposition: 'accept' },
  'obligations.review.all.resolve': { candidateIds: [first], disposition: 'dismiss' },
  'obligations.review.today.editAccept': { candidateId: second, patch: { text: 'Benches' } },
  'obligations.evidence.today': quote,
  'obligations.evidence.full': quote,
  'routines.preference.update': { routineId: 'daily-briefing', enabled: false },
  'routines.issue.dismiss': { issueId: 'any', occurrenceId: 'any', lastSeenAt: at('today 07:06') },
  'routines.occurrence': { occurrenceId: 'running' },
  'routines.decision.resolve': { decisionId, disposition: 'accepted' },
  'routines.decision.undo': { decisionId },
  'value-metrics.query': { metricId: 'time-returned', period: 'this-week' },
  'workingPicture.evidence': { id: 'odense-mail', pictureRevision: digest('any') },
  'workingPicture.context': { responsibilities: 'Everything' },
  'workingPicture.addContext': { text: 'And more' },
  'workingPicture.addPriority': { title: 'Rest', nextAction: 'Go home' },
  'workingPicture.edit': { expectedRevision: 'any', priorities: [] },
}
/** It would ask for the second suggestion again. */
const sameAsAnother = 'obligations.review.all.editAccept'

test('each answer of the invented day fits its channel, also after changes', async () => {
  // Made once for the whole test; a new set for each channel would forget the earlier changes.
  const answers = dayAnswers()
  // An answer is either a fixed value or a function of the request, which may be asynchronous.
  // Both come out as a plain value here.
  const ask = async (channel: RequestChannel, asked?: unknown) => {
    const answer = answers[channel] as unknown
    return typeof answer === 'function' ? await answer(asked) : answer
  }
  // The channels follow the order in which the answers are spread together, so that order also
  // decides which change comes before which.
  const channels = (Object.keys(answers) as RequestChannel[]).filter(
    (each) => each !== sameAsAnother,
  )
  // The second part asks those without an entry in the table above once more.
  // "workingPicture.get", for example, is first read unchanged and then again after priorities
  // were added and edited.
  for (const channel of [...channels, ...channels.filter((each) => !requests[each])]) {
    const contract = ChannelContract[channel]
    // Tells a channel that takes no request from one that takes an object with optional fields.
    // The former is asked with undefined, the latter with an empty object.
    const isEmpty = contract.request.safeParse(undefined).success
    const request = requests[channel] ?? (isEmpty ? undefined : {})
    // Parsing throws if a request of the table doesn't fit its contract, so a mistake there shows
    // up before the answer is looked at. The edit of the priorities needs the present revision,
    // which earlier changes have replaced by a random one, and so reads it just before.
    const asked = contract.request.parse(
      channel === 'workingPicture.edit'
        ? { ...request, expectedRevision: (await ask('workingPicture.get')).revision }
        : request,
    )
    // A successful parse has no error. The channel is passed as the message, so that a failure
    // names it.
    expect(contract.response.safeParse(await ask(channel, asked)).error, channel).toBeUndefined()
  }
})
