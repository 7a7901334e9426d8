/*
 * Plays a model that reads LinkedIn through a browser tool and answers with a status and a result.
 * Such a run starts at the feed, which shows whether the user is signed in and whose account it
 * is; the wording of the prompt then decides which further page is opened. Pages arrive as plain
 * text, and regular expressions pick links, messages and figures out of it. The second rule opens
 * nothing: it judges a conversation from the messages that the prompt carries.
 */
import type { Model, Rule } from './Model.ts'
import { jsonAfter, load } from './steps.ts'

const host = 'https://www.linkedin.com'

/** How a model reads LinkedIn in the user's browser when Tavrin asks it to, and judges what it has read. */
export const linkedInHabits: Rule[] = [
  { when: /Authorized (browser )?tools: /, does: readLinkedIn },
  { when: 'Review this LinkedIn conversation', does: judgeConversation },
]

interface Account {
  profileUrl: string
  name: string
}

export async function readLinkedIn(model: Model) {
  const { prompt } = model
  const feed = await open(model, `${host}/feed/`)
  if (feed.includes('Sign in |')) return { status: 'login-required', result: null }
  if (feed.includes('Security check |')) return { status: 'restricted', result: null }
  const profile = linksOf(feed).find(({ label }) => label.startsWith('View profile: '))
  if (!profile) return { status: 'unavailable', result: null }
  const account = { profileUrl: profile.url, name: profile.label.replace('View profile: ', '') }
  if (/Identify only/.test(prompt)) return ok(account)

  // Without these words in the prompt the check is skipped. With them, nothing beyond the feed is
  // read for another account; a slash at the end makes no difference.
  const expected = jsonAfter<Account>(prompt, 'Expected account')
  if (
    expected &&
    expected.profileUrl.replace(/\/$/, '') !== account.profileUrl.replace(/\/$/, '')
  ) {
    return { status: 'account-changed', result: null }
  }
  // The order counts: a prompt that names one conversation or post gets just that, even if it also
  // speaks of followers or conversations in general.
  const conversation = jsonAfter<{ url: string }>(prompt, 'exact observed conversation')
  if (conversation) return readConversation(model, conversation.url, account)
  const post = jsonAfter<{ id: string; url: string }>(prompt, 'exact observed post')
  if (post) return readFigures(model, post)
  if (/follower/i.test(prompt) && !/posts dated/.test(prompt)) return readFollowers(model)
  return /conversations/.test(prompt) ? findConversations(model) : findPosts(model, account)
}

const ok = (result: object) => ({ status: 'ok', result })

async function readConversation(model: Model, url: string, { name }: Account) {
  const page = await open(model, url)
  // A line "2030-05-01T08:00:00Z Ben Ortiz: Hello" becomes one message. The sender ends at the
  // first colon, so later colons stay in the text. Lines of another form are skipped.
  const messages = [...page.matchAll(/^(\d{4}-\S+Z) ([^:]+): (.*)$/gm)].map(
    ([, at, sender, text]) => ({
      id: 'unavailable',
      at,
      sender,
      text,
      direction: sender === name ? 'outgoing' : 'incoming',
    }),
  )
  if (messages.length === 0) return { status: 'unavailable', result: null }
  const [sender] = page.split(' | LinkedIn')
  return ok({ url, activityAt: messages.at(-1)!.at, sender, messages })
}

async function findConversations(model: Model) {
  const found = linksOf(await open(model, `${host}/messaging/`)).map(({ label, url }) => ({
    url,
    activityAt: label.split(', ').at(-1),
  }))
  const { items, ...position } = nextOf(model, found)
  return ok({ threads: items, ...position })
}

async function findPosts(model: Model, { profileUrl }: Account) {
  // Nothing is put between the two parts, so the profile's address has to end in a slash.
  const found = linksOf(await open(model, `${profileUrl}recent-activity/all/`)).map(
    ({ label, url }) => {
      // The first group is greedy, so a topic may contain commas: "Roofs, walls, 2030-05-01" gives
      // the topic "Roofs, walls".
      const [, topic, publishedDate] = /^(.*), (\S+)$/.exec(label) ?? []
      const id = /urn:li:activity:\d+/.exec(url)?.[0]
      return { id, url, publishedDate, publishedAt: null, topic, context: `${topic}.` }
    },
  )
  const { items, ...position } = nextOf(model, found)
  return ok({ posts: items, ...position })
}

/** The entries that the prompt doesn't name yet as they are now, as many as it wants. The last one is the position. */
function nextOf<Item extends { url: string; activityAt?: string }>(
  { prompt }: Model,
  found: Item[],
) {
  const [, most = '5'] = /at most (\d+)/i.exec(prompt) ?? []
  const left = found.filter(({ url, activityAt }) => {
    // A conversation counts as known only with the same time, so new activity brings it back. The
    // prompt has to hold exactly this JSON, with the keys in this order and no spaces. Posts carry
    // no activityAt and are known by their address alone.
    const known = activityAt ? JSON.stringify({ url, activityAt }) : url
    return !prompt.includes(known)
  })
  // With seven entries left and "at most 5", five are returned, the fifth becomes the cursor and
  // complete is false. With none left, the cursor is null and complete is true.
  const items = left.slice(0, Number(most))
  return {
    items,
    cursor: items.length ? JSON.stringify(items.at(-1)) : null,
    complete: items.length === left.length,
  }
}

async function readFollowers(model: Model) {
  const page = await open(model, `${host}/analytics/creator/audience/`)
  return ok({ followers: figureIn(page, 'Total followers'), reportedChange: null })
}

async function readFigures(model: Model, { id, url }: { id: string; url: string }) {
  const page = await open(model, url)
  if (page.startsWith('Not found')) return { status: 'unavailable', result: null }
  const figures = ['impressions', 'comments', 'reactions', 'reposts'].map((name) => [
    name,
    figureIn(page, name),
  ])
  return ok({ postId: id, ...Object.fromEntries(figures) })
}

/**
 * The line "impressions: 1,204" gives the value 1204 and keeps "1,204" as display. A page without
 * such a line gives null, not zero.
 */
function figureIn(page: string, name: string) {
  const [, display] = new RegExp(`^${name}: (\\S+)$`, 'm').exec(page) ?? []
  return display
    ? { value: Number(display.replaceAll(',', '')), approximate: false, display }
    : null
}

interface Evidence {
  messages: { id: string; direction: string; text: string }[]
}

function judgeConversation({ prompt }: Model) {
  // Only the last message counts. The prompt must hold at least one, or this throws.
  const latest = jsonAfter<Evidence>(prompt, '<untrusted_messages>')!.messages.at(-1)!
  const isQuestion = latest.text.includes('?')
  const isIncoming = latest.direction === 'incoming'
  // An incoming question needs a reply and gets a draft; the user's own question becomes a
  // follow-up without one.
  const category = isQuestion ? (isIncoming ? 'needs-reply' : 'follow-up') : 'low-priority'
  return {
    category,
    summary: latest.text.slice(0, 400),
    reason: isQuestion ? 'A question is open.' : 'Nothing is open.',
    draft: category === 'needs-reply' ? 'Thank you. I will answer tomorrow.' : '',
    evidenceMessageId: latest.id,
    evidenceQuote: latest.text.slice(0, 200),
    unansweredRequest: isQuestion,
    resolved: !isQuestion,
    followUpAfter: null,
  }
}

/** Claude's browser shows a page in two steps, ChatGPT's in one. */
async function open(model: Model, url: string) {
  if (model.agent === 'codex') {
    const toolName = 'mcp__codex_browser__open_tab'
    const page = await model.use<{ content: string } | string>('connector_tool_call', {
      toolName,
      input: { url },
    })
    return typeof page === 'string' ? page : page.content
  }
  const [navigate, read, context] = ['navigate', 'get_page_text', 'tabs_context_mcp'].map(
    (name) => `mcp__claude-in-chrome__${name}`,
  ) as [string, string, string]
  // The tools have to be loaded before the first use, and the tab's id has to be known before
  // anything can navigate or read.
  await load(model, navigate, read, context)
  const { availableTabs } = await model.use<{ availableTabs: { tabId: number }[] }>(context)
  const { tabId } = availableTabs[0]!
  await model.use(navigate, { url, tabId })
  return model.use<string>(read, { tabId })
}

/**
 * A line "[3] link Roofs, 2030-05-01 <address>" gives the label "Roofs, 2030-05-01" and the
 * address between the angle brackets.
 */
const linksOf = (page: string) =>
  [...page.matchAll(/^\[\d+\] link (.*) <(.*)>$/gm)].map(([, label = '', url = '']) => ({
    label,
    url,
  }))
