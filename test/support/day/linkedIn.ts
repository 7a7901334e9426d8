/*
 * Builds the LinkedIn messages and the figures of the posts from the people, posts and counts of
 * the story, and answers both groups of channels. Conversations are judged by hand here, while
 * their ids, times and revisions are derived from the text. Messages can be edited, so each set of
 * answers works on its own copy; the figures of the posts stay as they are and are shared.
 */
import type { ContentPulseView, PulseMetric } from '../../../src/shared/records/contentPulse.ts'
import {
  type LinkedInJudgment,
  type LinkedInMessagesState,
  type LinkedInThreadReview,
  newLinkedInThreadReview,
} from '../../../src/shared/records/linkedIn.ts'
import {
  linkedInAccount as account,
  linkedInConversations,
  linkedInFollowers,
  linkedInPosts,
  postUrl,
  reactionsTo,
  threadUrl,
} from '../../agents/story/linkedIn.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, idOf, timezone } from './facts.ts'

/**
 * Joins a conversation of the story to a judgment written by hand. The sender must be one of the
 * story, otherwise loading the module fails.
 */
function conversation(
  sender: string,
  judgment: Pick<LinkedInJudgment, 'category' | 'summary' | 'reason' | 'draft'>,
): LinkedInThreadReview {
  const said = linkedInConversations.find((each) => each.sender === sender)!.messages
  const messages = said.map(([time, direction, text]) => ({
    id: idOf(`${sender} ${time}`),
    direction,
    sender: direction === 'incoming' ? sender : account.name,
    at: at(time),
    text,
  }))
  // Relies on the story telling a conversation from the oldest message to the newest. This one
  // gives the time of activity and the quote on which the judgment rests.
  const latest = messages.at(-1)!
  const evidence = {
    url: threadUrl(sender),
    activityAt: latest.at,
    sender,
    messages,
  }
  // Covers ids, times and texts of the messages, so one more message would give another revision.
  // Used for the thread and as the judged revision, it makes the judgment belong to what is shown.
  const revision = digest(JSON.stringify(messages))
  // The fields after the spread replace those of a new review, so they have to come later. The
  // draft is kept twice: as it was suggested, and as the text that an edit may change.
  return {
    ...newLinkedInThreadReview(evidence, revision),
    judgedRevision: revision,
    judgment: {
      ...judgment,
      evidenceMessageId: latest.id,
      evidenceQuote: latest.text,
      unansweredRequest: judgment.category !== 'low-priority',
      resolved: false,
      followUpAfter: null,
    },
    draft: judgment.draft,
  }
}

/**
 * The original for the answers, also read by the test for the address of a thread. Edits go to a
 * copy and must not reach it.
 */
export const linkedInMessages: LinkedInMessagesState = {
  version: 1,
  settings: {
    enabled: true,
    lookbackDays: 14,
    followUpWeekdays: 5,
    suggestedReplies: true,
    schedulingUrl: '',
  },
  selectedAccount: account.profileUrl,
  candidate: null,
  accounts: [
    {
      account,
      threads: [
        conversation('Ida Maas', {
          category: 'needs-reply',
          summary: 'Ida would like to meet on Tuesday or Thursday morning.',
          reason: 'She is one of the three candidates for the head of sales.',
          draft: 'Dear Ida, Tuesday at 9:30 suits me well. I look forward to it. Anna',
        }),
        conversation('Jonas Weber', {
          category: 'follow-up',
          summary: 'You have asked Jonas who built his oak bar.',
          reason: 'He hasn’t answered for six working days.',
          draft: 'Hello Jonas, did you find out who built the bar?',
        }),
        conversation('Growth Partners', {
          category: 'low-priority',
          summary: 'An offer of sales leads.',
          reason: 'It goes to many people.',
          draft: '',
        }),
      ],
      pending: [],
      cursor: null,
      scanFrom: null,
      scanThrough: null,
      discoveryComplete: true,
      lastCheckedAt: at('today 08:03'),
    },
  ],
  problem: null,
}

/**
 * Below ten thousand the number is exact and grouped, as 4180 becomes "4,180". From there on it is
 * rounded to one decimal and marked as approximate: 12345 becomes "12.3K".
 */
const shown = (value: number): PulseMetric => ({
  value,
  approximate: value >= 10_000,
  display: value >= 10_000 ? `${(value / 1000).toFixed(1)}K` : value.toLocaleString('en-US'),
})

const postId = (index: number) => `urn:li:activity:72${index}`
/**
 * Matched to the posts by index, so another post in the story needs another band.
 */
const bands = ['Still developing', 'Well above usual', 'Typical', 'Below usual', 'Above usual']

/**
 * From the oldest to the newest, one week apart, ending with the number of the story. With five
 * counts the first is dated today-28 and the last today-0, from which the "-0" is removed to leave
 * a plain "today".
 */
const followers = [4180, 4192, 4207, 4215, linkedInFollowers]

export const contentPulse: ContentPulseView = {
  version: 1,
  revision: 12,
  generation: 1,
  settings: { enabled: true, trackingDays: 30, comparison: 'automatic', thresholds: null },
  accounts: [
    {
      account,
      posts: linkedInPosts.map(({ day, topic }, index) => ({
        id: postId(index),
        url: postUrl(index),
        publishedDate: at(day),
        publishedAt: null,
        topic,
        context: `${topic}. Thank you to everybody in the workshop.`,
      })),
      observations: linkedInPosts.map(({ impressions }, index) => {
        // The other counts are derived from the impressions, so they change along with the story.
        // One post has null for its reposts, to show a figure that couldn't be read.
        const { comments, reactions, reposts } = reactionsTo(impressions)
        return {
          operationId: `scan:${index}`,
          postId: postId(index),
          observedAt: at('today 08:17'),
          impressions: shown(impressions),
          comments: shown(comments),
          reactions: shown(reactions),
          reposts: index === 3 ? null : shown(reposts),
          band: bands[index]!,
          previousBand: null,
        }
      }),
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
        postIds: linkedInPosts.map((_, index) => postId(index)),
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
  providerId: 'anthropic',
  browserReady: true,
  activity: 'scheduled' as const,
  message: null,
}

export function linkedInAnswers(): Answers {
  // The copy keeps edits within one set of answers, so that tests don't see each other's changes.
  const state = structuredClone(linkedInMessages)
  return {
    'linkedin.get': () => state,
    'linkedin.status': readiness,
    'linkedin.open': { opened: true },
    'linkedin.configure': (settings) => Object.assign(state, { settings }),
    'linkedin.edit': ({ url, action, draft }) => {
      // A thread is found by its address in the first account, the only one here. The result is
      // the thread inside the state, so the changes below last.
      const thread = state.accounts[0]!.threads.find(({ evidence }) => evidence.url === url)!
      // Counts edits of whatever kind, while the revision of the messages stays the same.
      thread.editRevision += 1
      if (action === 'draft') Object.assign(thread, { draft, draftEdited: true })
      // Remembers which state of the conversation was handled, rather than a mere yes or no.
      if (action === 'done') thread.handledRevision = thread.revision
      // Takes back both "done" and "snooze"; a muted thread stays muted.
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
