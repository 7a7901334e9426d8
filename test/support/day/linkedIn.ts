import type { ContentPulseView, PulseMetric } from '../../../src/shared/records/contentPulse.ts'
import {
  type LinkedInJudgment,
  type LinkedInMessagesState,
  type LinkedInThreadReview,
  newLinkedInThreadReview,
} from '../../../src/shared/records/linkedIn.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, idOf, timezone } from './facts.ts'

const account = { profileUrl: 'https://www.linkedin.com/in/anna-berg-birkholm/', name: 'Anna Berg' }

type Said = [time: string, direction: 'incoming' | 'outgoing', text: string]

function conversation(
  sender: string,
  said: Said[],
  judgment: Pick<LinkedInJudgment, 'category' | 'summary' | 'reason' | 'draft'>,
): LinkedInThreadReview {
  const messages = said.map(([time, direction, text]) => ({
    id: idOf(`${sender} ${time}`),
    direction,
    sender: direction === 'incoming' ? sender : account.name,
    at: at(time),
    text,
  }))
  const latest = messages.at(-1)!
  const evidence = {
    url: `https://www.linkedin.com/messaging/thread/${idOf(sender)}/`,
    activityAt: latest.at,
    sender,
    messages,
  }
  const revision = digest(JSON.stringify(messages))
  return {
    ...newLinkedInThreadReview(evidence, revision),
    judgedRevision: revision,
    judgment: {
      ...judgment,
      evidenceMessageId: latest.id,
      evidenceQuote: latest.text,
      unansweredRequest: judgment.category === 'needs-reply',
      resolved: false,
      followUpAfter: null,
    },
    draft: judgment.draft,
  }
}

export const linkedInMessages: LinkedInMessagesState = {
  version: 1,
  settings: {
    ...{ enabled: true, lookbackDays: 14, followUpWeekdays: 5 },
    ...{ suggestedReplies: true, schedulingUrl: '' },
  },
  selectedAccount: account.profileUrl,
  candidate: null,
  accounts: [
    {
      account,
      threads: [
        conversation(
          'Ida Maas',
          [
            ['today-4 10:00', 'outgoing', 'Dear Ida, David told me about you. Shall we meet?'],
            ['today-1 17:12', 'incoming', 'Gladly! Would Tuesday or Thursday morning suit you?'],
          ],
          {
            category: 'needs-reply',
            summary: 'Ida would like to meet on Tuesday or Thursday morning.',
            reason: 'She is one of the three candidates for the head of sales.',
            draft: 'Dear Ida, Tuesday at 9:30 suits me well. I look forward to it. Anna',
          },
        ),
        conversation(
          'Jonas Weber',
          [['today-8 09:30', 'outgoing', 'Jonas, could you tell me who built your oak bar?']],
          {
            category: 'follow-up',
            summary: 'You have asked Jonas who built his oak bar.',
            reason: 'He hasn’t answered for six working days.',
            draft: 'Hello Jonas, did you find out who built the bar?',
          },
        ),
        conversation(
          'Growth Partners',
          [['today-2 08:00', 'incoming', 'Hi Anna, want 50 new leads a week?']],
          {
            category: 'low-priority',
            summary: 'An offer of sales leads.',
            reason: 'It goes to many people.',
            draft: '',
          },
        ),
      ],
      pending: [],
      cursor: null,
      scanFrom: at('today-14 08:00'),
      scanThrough: at('today 08:00'),
      discoveryComplete: true,
      lastCheckedAt: at('today 08:03'),
    },
  ],
  problem: null,
}

const shown = (value: number): PulseMetric => ({
  value,
  approximate: value >= 10_000,
  display: value >= 10_000 ? `${(value / 1000).toFixed(1)}K` : value.toLocaleString('en-US'),
})

const posts = [
  ['today-2', 'The first chair from the new line', 1840, 'Still developing'],
  ['today-9', 'Why we still finish by hand', 6120, 'Well above usual'],
  ['today-16', 'Four apprentices start with us', 2950, 'Typical'],
  ['today-23', 'Oak prices, and what we do about them', 1120, 'Below usual'],
  ['today-28', 'A visit to the forest', 3300, 'Above usual'],
] as const

const followers = [4180, 4192, 4207, 4215, 4231]

export const contentPulse: ContentPulseView = {
  version: 1,
  revision: 12,
  generation: 1,
  settings: { enabled: true, trackingDays: 30, comparison: 'automatic', thresholds: null },
  accounts: [
    {
      account,
      posts: posts.map(([day, topic], index) => ({
        id: `urn:li:activity:72${index}`,
        url: `https://www.linkedin.com/feed/update/urn:li:activity:72${index}/`,
        publishedDate: at(day),
        publishedAt: null,
        topic,
        context: `${topic}. Thank you to everybody in the workshop.`,
      })),
      observations: posts.map(([, , impressions, band], index) => ({
        operationId: `scan:${index}`,
        postId: `urn:li:activity:72${index}`,
        observedAt: at('today 08:17'),
        impressions: shown(impressions),
        comments: shown(Math.round(impressions / 150)),
        reactions: shown(Math.round(impressions / 28)),
        reposts: index === 3 ? null : shown(Math.round(impressions / 700)),
        band,
        previousBand: null,
      })),
      followers: followers.map((count, index) => ({
        operationId: `scan-${index}`,
        observedAt: at(`today-${(followers.length - 1 - index) * 7} 08:16`.replace('-0', '')),
        followers: shown(count),
        reportedChange: null,
      })),
      scan: null,
      lastCheckedAt: at('today 08:17'),
      coverage: {
        from: at('today-29'),
        through: at('today'),
        postIds: posts.map((_, index) => `urn:li:activity:72${index}`),
      },
      insight: {
        observation:
          'The post about finishing by hand reached more than twice as many people as a usual one.',
        nextStep: 'Another look into the workshop could be worth a try.',
        revision: digest('insight'),
        createdAt: at('today 08:18'),
      },
    },
  ],
  problem: null,
  selectedAccount: account.profileUrl,
  candidate: null,
  timezone,
  insightCurrent: true,
}

const readiness = {
  ...{ providerId: 'anthropic', browserReady: true },
  ...{ activity: 'scheduled' as const, message: null },
}

export function linkedInAnswers(): Answers {
  const state = structuredClone(linkedInMessages)
  return {
    'linkedin.get': () => state,
    'linkedin.status': readiness,
    'linkedin.open': { opened: true },
    'linkedin.configure': (settings) => Object.assign(state, { settings }),
    'linkedin.edit': ({ url, action, draft }) => {
      const thread = state.accounts[0]!.threads.find(({ evidence }) => evidence.url === url)!
      thread.editRevision += 1
      if (action === 'draft') Object.assign(thread, { draft, draftEdited: true })
      if (action === 'done') thread.handledRevision = thread.revision
      if (action === 'restore') Object.assign(thread, { handledRevision: null, snoozedUntil: null })
      if (action === 'snooze') thread.snoozedUntil = at('today+1 08:00')
      if (action === 'mute' || action === 'unmute') thread.muted = action === 'mute'
      return state
    },
    'linkedin.content.get': contentPulse,
    'linkedin.content.status': readiness,
    'linkedin.content.open': { opened: true },
  }
}
