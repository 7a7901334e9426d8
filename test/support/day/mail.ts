/*
 * Turns the mailboxes of the story into triaged threads and answers the mail channels from them.
 * At loading, messages are grouped into threads, and those with a judgment below are kept and
 * sorted by its rank. Each set of answers copies these records, and dismissals and drafts are
 * written into the copy. Reading, generating, editing and saving go through the same lookup, so
 * they see each other's changes.
 */
import { ProductError } from '../../../src/shared/errors/ProductError.ts'
import {
  defaultEmailTriageAccountState,
  type EmailTriageRecord,
  type MailAccount,
  type ReplyDraft,
  type TriageClassification,
} from '../../../src/shared/records/emailTriage.ts'
import {
  addressOf,
  completeMessages,
  type Mail,
  type Mailbox,
  nameOf,
} from '../../agents/sources/mailbox.ts'
import { tellStory } from '../../agents/story/story.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, idOf } from './facts.ts'
import { tasks } from './tasks.ts'

const { mail: mailboxes = [] } = tellStory()

const accounts: MailAccount[] = mailboxes.map(({ service, address }) => ({
  accountId: service === 'gmail' ? 'google-anna' : 'outlook-anna',
  address,
  provider: service === 'gmail' ? 'gmail' : 'microsoft-mail',
  canSaveDraft: service === 'gmail',
}))

/**
 * The keys are subjects without "Re: ", and their order is the rank: "Odense hall" has 0, "Slides
 * for the board" has 2. Moving an entry moves its thread in the list, and a changed subject in the
 * story loses its judgment.
 */
const judgments: Record<string, [TriageClassification['disposition'], reason: string]> = {
  'Odense hall': [
    'needs-attention',
    'Ben needs your choice of one or two floors by tomorrow noon. A later change costs three weeks.',
  ],
  'Customer complaint: Hotel Astoria': [
    'needs-attention',
    'Ms Keller expects a call before her visit this afternoon.',
  ],
  'Slides for the board': [
    'needs-attention',
    'Emma waits for your sentence on the margin and for a date of the second shift.',
  ],
  'Sponsors for the boat hall': [
    'needs-attention',
    'Grete would like an answer at the dinner in two days.',
  ],
  'Head of sales: three candidates': [
    'worth-knowing',
    'You have promised David two slots for next week.',
  ],
  'Your ticket to Copenhagen': ['worth-knowing', 'Your train leaves at 07:12 from platform 3.'],
}

/** The threads of both mailboxes as the triage has judged them. */
export const threads: EmailTriageRecord[] = mailboxes
  .flatMap((box, index) => threadsOf(box, accounts[index]!))
  .sort((a, b) => (a.classification?.rank ?? 0) - (b.classification?.rank ?? 0))

function threadsOf(box: Mailbox, account: MailAccount): EmailTriageRecord[] {
  const mails = completeMessages(box).filter(({ folder }) => folder !== 'spam')
  // A set keeps the order of first appearance, so each thread comes once, where its first message
  // stood.
  return [...new Set(mails.map(({ threadId }) => threadId))].flatMap((id) => {
    const messages = mails.filter(({ threadId }) => threadId === id)
    // The first message names the thread. One leading "Re: " is cut off so that a thread that
    // begins with a reply still finds its judgment.
    const subject = messages[0]!.subject.replace(/^Re: /, '')
    const rank = Object.keys(judgments).indexOf(subject)
    const latest = messages.at(-1)!
    // Mail without a judgment above doesn't appear in the triage at all; the empty list makes
    // flatMap drop it.
    if (rank < 0) return []
    const [disposition, reason] = judgments[subject]!
    // Made of the message ids in their order, so another message would change it. Thread and
    // classification carry the same value, which marks the judgment as made for just these
    // messages.
    const sourceRevision = digest(messages.map((message) => message.id).join())
    return {
      thread: {
        threadId: `${account.provider}:${id}`,
        accountId: account.accountId,
        providerThreadId: id,
        accountIdentity: account.address,
        subject,
        messages: messages.map((message) => messageOf(message, account)),
        latestAt: latest.at,
        incomingVersion: sourceRevision,
        sourceRevision,
        openUrl: `https://mail.google.com/mail/u/0/#inbox/${id}`,
        complete: true,
      },
      classification: { disposition, reason, rank },
      classifiedRevision: sourceRevision,
      classifiedAt: at('today 08:00'),
      contextRevision: '',
      readMessageIds: messages.map((message) => message.id),
      dismissedThrough: null,
      draft: null,
    }
  })
}

function messageOf(mail: Mail, { address }: MailAccount) {
  const people = (list: string[]) =>
    list.map((one) => ({ address: addressOf(one), name: nameOf(one) }))
  // Plain text is preferred. Otherwise the tags of the HTML give way to spaces, so that words of
  // neighbouring elements don't run together: "<p>Yes</p><p>Anna</p>" becomes " Yes  Anna ".
  const text = mail.text ?? mail.html?.replace(/<[^>]+>/g, ' ') ?? ''
  return {
    messageId: mail.id,
    sentAt: mail.at,
    from: people([mail.from])[0]!,
    to: people(mail.to),
    cc: people(mail.cc),
    subject: mail.subject,
    text,
    markdown: text,
    incoming: addressOf(mail.from) !== address,
    unread: mail.unread,
  }
}

/** Mail that can be dismissed and answered; what is saved goes nowhere. */
export function mailAnswers(): Answers {
  // Dismissals and drafts are written into these records, so the shared threads have to stay
  // untouched for the next set of answers.
  const records = structuredClone(threads)
  // Returns the record itself and not a copy; the handlers below change it in place. An unknown id
  // ends in the error that the window would get from the service.
  const find = (threadId: string) => {
    const record = records.find(({ thread }) => thread.threadId === threadId)
    if (record) return record
    throw new ProductError('not-found', 'This email is no longer available.')
  }
  const detail = (threadId: string) => {
    const record = find(threadId)
    const account = accounts.find(({ accountId }) => accountId === record.thread.accountId)!
    return { account, record }
  }
  // Creates the draft of a thread or changes the present one. The thread needs at least one
  // incoming message, whose sender becomes the recipient.
  const draft = (threadId: string, changes: Partial<ReplyDraft>) => {
    const { thread, draft: present } = find(threadId)
    const incoming = thread.messages.findLast((message) => message.incoming)!
    // The order of the spreads decides: defaults first, then the present draft, then the changes.
    // Revision and time come last, so each change gets new ones. If a saved draft is edited, it
    // keeps its mailboxDraftId, but its saveState goes back to "local".
    const next: ReplyDraft = {
      body: '',
      mode: 'reply',
      to: [incoming.from],
      cc: [],
      mailboxDraftId: null,
      mailboxRevision: null,
      saveState: 'local',
      operationId: null,
      operationRevision: null,
      ...present,
      sourceRevision: thread.sourceRevision,
      ...changes,
      revision: crypto.randomUUID(),
      updatedAt: new Date().toISOString(),
    }
    find(threadId).draft = next
    return next
  }
  return {
    'email.triage.get': () => ({
      sourceState: 'ready',
      accounts: accounts.map((account) => ({
        ...account,
        status: {
          ...defaultEmailTriageAccountState(),
          checkedAt: at('today 08:00'),
          lastCompletedAt: at('today 08:00'),
          state: 'ready',
        },
      })),
      items: records.filter(({ dismissedThrough }) => dismissedThrough === null),
      dismissed: records.filter(({ dismissedThrough }) => dismissedThrough !== null),
      drafts: records.filter((record) => record.draft),
      pending: 0,
      taskLinks: taskLinks(),
    }),
    'email.thread.get': ({ threadId }) => detail(threadId),
    'email.thread.read': ({ threadId }) => detail(threadId),
    'email.thread.dismiss': ({ threadId, dismissed }) => {
      const record = find(threadId)
      // Holds the version up to which the thread is dismissed; null brings it back. The triage
      // sorts records into items and dismissed by this field alone.
      record.dismissedThrough = dismissed ? record.thread.incomingVersion : null
      return { saved: true }
    },
    'email.thread.open': { opened: true },
    'email.draft.generate': ({ threadId, mode }) => {
      // The reply greets the sender of the last incoming message by the first word of the name, so
      // "Ben Ortiz" gives "Dear Ben".
      const { name } = find(threadId).thread.messages.findLast(({ incoming }) => incoming)!.from
      const body = `Dear ${name.split(' ')[0]},\n\nthank you. I will come back to you by tomorrow noon.\n\nBest regards\nAnna`
      return draft(threadId, { mode, body })
    },
    'email.draft.edit': ({ threadId, expectedRevision, body, mode }) => {
      // A thread without a draft counts as revision null, so a first edit must expect null. Once a
      // draft exists, its present revision must be named, and an edit based on an older one is
      // refused before anything changes.
      if ((find(threadId).draft?.revision ?? null) !== expectedRevision)
        throw new ProductError('conflict', 'This draft changed. Reload it before saving.')
      return draft(threadId, { body, mode, saveState: 'local' })
    },
    'email.draft.save': ({ threadId }) =>
      draft(threadId, { saveState: 'saved', mailboxDraftId: idOf(threadId) }),
  }
}

/** By the subject under which a task was found. */
function taskLinks() {
  // Each thread gets an entry, with an empty list if no task came from it. A task belongs to a
  // thread if the label of its first source, without "Re: ", equals the subject, so tasks need at
  // least one source.
  return Object.fromEntries(
    threads.map(({ thread }) => [
      thread.threadId,
      tasks
        .filter(({ sources }) => sources[0]!.label.replace(/^Re: /, '') === thread.subject)
        .map(({ obligationId, text }) => ({ id: obligationId, text, state: 'open' as const })),
    ]),
  )
}
