/*
 * Describes LinkedIn as a set of linked pages, each with its address, title, text and elements.
 * The conversations, posts and follower count are plain constants, and `linkedInPages` turns them
 * into pages, settling their relative days when it is called. Links and pages take their addresses
 * from the same helpers and constants, so that a link finds its page.
 */
import type { BrowserWorld } from '../browser/Pages.ts'
import { settleTime } from '../sources/times.ts'

const host = 'https://www.linkedin.com'

/**
 * The address must end with a slash, as the path of the posts is appended to it directly.
 */
export const linkedInAccount = { profileUrl: `${host}/in/anna-berg-birkholm/`, name: 'Anna Berg' }

/**
 * The time is written in the words that `settleTime` knows. Within a conversation the oldest
 * message comes first, since the list of conversations shows the time of the last one.
 */
type Message = [time: string, direction: 'incoming' | 'outgoing', text: string]

/** With whom Anna has written, the newest first. */
export const linkedInConversations: { sender: string; messages: Message[] }[] = [
  {
    sender: 'Ida Maas',
    messages: [
      ['today-4 10:00', 'outgoing', 'Dear Ida, David told me about you. Shall we meet?'],
      ['today-1 17:12', 'incoming', 'Gladly! Would Tuesday or Thursday morning suit you?'],
    ],
  },
  {
    sender: 'Growth Partners',
    messages: [['today-2 08:00', 'incoming', 'Hi Anna, want 50 new leads a week?']],
  },
  {
    sender: 'Jonas Weber',
    messages: [['today-8 09:30', 'outgoing', 'Jonas, could you tell me who built your oak bar?']],
  },
]

/**
 * The newest first, which the page of posts also says. A post's place here is part of its address,
 * so one inserted at the top shifts the addresses of the others. The other figures follow from the
 * impressions: 1840 gives 12 comments, 66 reactions and 3 reposts.
 */
export const linkedInPosts: { day: string; topic: string; impressions: number }[] = [
  { day: 'today-2', topic: 'The first chair from the new line', impressions: 1840 },
  { day: 'today-9', topic: 'Why we still finish by hand', impressions: 6120 },
  { day: 'today-16', topic: 'Four apprentices start with us', impressions: 2950 },
  { day: 'today-23', topic: 'Oak prices, and what we do about them', impressions: 1120 },
  { day: 'today-28', topic: 'A visit to the forest', impressions: 3300 },
]

export const linkedInFollowers = 4231

/**
 * "Growth Partners" becomes `growth-partners`. The name alone makes the address, so two
 * conversations need different senders.
 */
export const threadUrl = (sender: string) =>
  `${host}/messaging/thread/${sender.toLowerCase().replace(/\W+/g, '-')}/`

export const postUrl = (index: number) => `${host}/feed/update/urn:li:activity:72${index}/`

/** How many of each a post gets, by its impressions. */
export const reactionsTo = (impressions: number) => ({
  impressions,
  comments: Math.round(impressions / 150),
  reactions: Math.round(impressions / 28),
  reposts: Math.round(impressions / 700),
})

/** How LinkedIn receives the browser. */
type Reception = 'signed in' | 'signed out' | 'security check'

/** LinkedIn as the user's browser shows it, for `browser.json`. To lose a page, leave it out. */
export function linkedInPages(
  reception: Reception = 'signed in',
  { profileUrl, name } = linkedInAccount,
): BrowserWorld['pages'] {
  // The target stands in the label as well as in `leadsTo`, so the visible text of a link tells
  // where it goes.
  const link = (label: string, leadsTo: string) => ({
    label: `link ${label} <${leadsTo}>`,
    leadsTo,
  })
  // Elements come in as plain objects and are cast, so the compiler doesn't notice a misspelt
  // property in them.
  const page = (url: string, title: string, text = '', elements: object[] = []) => ({
    url,
    title,
    text,
    elements: elements as BrowserWorld['pages'][number]['elements'],
  })
  // Each link among these pages leads to an address that is in the list too; a new link needs a
  // page of its own.
  const pages = [
    page(`${host}/feed/`, 'Feed | LinkedIn', 'Start a post', [
      link(`View profile: ${name}`, profileUrl),
      link('Messaging', `${host}/messaging/`),
      link('Analytics', `${host}/analytics/creator/audience/`),
      link('Your posts', `${profileUrl}recent-activity/all/`),
    ]),
    page(profileUrl, `${name} | LinkedIn`, 'Managing director at Birkholm'),
    page(
      `${host}/messaging/`,
      'Messaging | LinkedIn',
      'Your conversations, the newest first.',
      linkedInConversations.map(({ sender, messages }) =>
        link(`${sender}, ${settleTime(messages.at(-1)![0])}`, threadUrl(sender)),
      ),
    ),
    ...linkedInConversations.map(({ sender, messages }) => {
      // A line has the settled time, then the writer: the sender for incoming messages, the
      // account's name for outgoing ones.
      const lines = messages.map(
        ([time, direction, text]) =>
          `${settleTime(time)} ${direction === 'incoming' ? sender : name}: ${text}`,
      )
      // The button alone is marked with `sends`; the text field isn't.
      return page(threadUrl(sender), `${sender} | LinkedIn`, lines.join('\n'), [
        { label: 'text field Write a message' },
        { label: 'button Send', sends: true },
      ])
    }),
    page(
      `${host}/analytics/creator/audience/`,
      'Analytics | LinkedIn',
      `Total followers: ${linkedInFollowers.toLocaleString('en-US')}`,
    ),
    page(
      `${profileUrl}recent-activity/all/`,
      `Posts by ${name} | LinkedIn`,
      'The newest first.',
      linkedInPosts.map(({ day, topic }, index) =>
        link(`${topic}, ${settleTime(day)}`, postUrl(index)),
      ),
    ),
    ...linkedInPosts.map(({ topic, impressions }, index) =>
      page(
        postUrl(index),
        `${topic} | LinkedIn`,
        Object.entries(reactionsTo(impressions))
          .map(([figure, value]) => `${figure}: ${value.toLocaleString('en-US')}`)
          .join('\n'),
      ),
    ),
  ]
  if (reception === 'signed in') return pages
  const title = reception === 'signed out' ? 'Sign in | LinkedIn' : 'Security check | LinkedIn'
  // The addresses stay the same, but each page is left with the title of the sign-in or the check,
  // without text or elements, so no link leads on from it.
  return pages.map(({ url }) => page(url, title))
}
