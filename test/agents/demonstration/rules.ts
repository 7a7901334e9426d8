/*
 * Answers prompts with word patterns, canned texts and a few tool calls. The patterns overlap and
 * the last one fits almost any text, so the order of the list matters: special rules stand before
 * general ones. said narrows a rule to conversations and hands its function the prompt without
 * attached context. Calendar and mail go through callConnector, which hides how each of the two
 * agents reaches a connector, and the functions turn what comes back into Markdown.
 */
import type { Asked, Model, Rule } from '../model/Model.ts'

/** How the model of the demonstration answers a person who tries Tavrin out. */
const rules: Rule[] = [
  { when: ({ instructions }) => instructions.includes('fictional scenario'), does: showStyle },
  said(/^\s*(hi|hello|hey|good (morning|afternoon|evening))\b[^?]{0,40}$/i, greet),
  said(/\b(remember|note down|write down|keep in mind)\b/i, remember),
  said(/\b(calendar|schedule|agenda|meetings?|appointments?|my day)\b/i, tellEvents),
  said(/\b(e-?mails?|inbox|unread|messages?)\b/i, tellMail),
  said(/\b(draft|reply|answer|write)\b/i, draftReply),
  said(
    /\b(who is|what do (you|we) know|find|search|look up|tell me about|promised?)\b/i,
    searchMemory,
  ),
  said(/./, reflect),
]
export default rules

/** Only in a conversation: other work wants answers of its own form. */
function said(words: RegExp, does: (model: Model) => unknown): Rule {
  const isMeant = ({ prompt, schema, tools }: Asked) =>
    schema === null &&
    tools.some((name) => name.endsWith('memory_search')) &&
    words.test(newWords(prompt))
  // The function must see the same shortened prompt that the pattern was tested on. Spreading
  // copies own properties only, so say and use have to be such properties of the model.
  return { when: isMeant, does: (model) => does({ ...model, prompt: newWords(model.prompt) }) }
}

/** Without what is attached: files, or the earlier turns when a conversation begins a new session. */
const newWords = (prompt: string) => prompt.replace(/\s*<(tavrin|untrusted)_context .*/s, '')

function showStyle() {
  return 'I would move the launch by two weeks and tell the customer today. That keeps the test, and they hear it from us first. Shall I draft the message?'
}

function greet() {
  return 'Hello! I can look at your calendar and your mail, search your memory, note something down or draft an answer. Where shall we begin?'
}

async function remember(model: Model) {
  // "Please remember that Emma likes tea." leaves "Emma likes tea." as the fact. Without the final
  // point that is also the title, which takes at most seven words and falls back to "Note" when
  // nothing is left.
  const fact = model.prompt.replace(
    /^.*?\b(remember|note down|write down|keep in mind)\b( that)?:?\s*/is,
    '',
  )
  const title =
    fact
      .split(/\s+/)
      .slice(0, 7)
      .join(' ')
      .replace(/[.,;:!?]+$/, '') || 'Note'
  await model.use('memory_create', { kind: 'note', title, markdown: `${fact}\n` })
  return `Noted as **${title}**.`
}

interface Event {
  summary?: string
  start?: string | { dateTime?: string; date?: string }
  location?: string
  status?: string
}

async function tellEvents(model: Model) {
  const isTomorrow = /tomorrow/i.test(model.prompt)
  const from = new Date()
  // Hour 24 rolls over to the next midnight. The day begins at local midnight and is sent in UTC,
  // so at two hours ahead of UTC the range starts at 22:00 of the day before.
  from.setHours(isTomorrow ? 24 : 0, 0, 0, 0)
  const days = /week/i.test(model.prompt) ? 7 : 1
  const [start, end] = [from, new Date(from.getTime() + days * 86_400_000)].map((time) =>
    time.toISOString(),
  )
  await model.say('I am looking at your calendar.')
  // The two connectors also name the ends of the range differently.
  const [tool, range] =
    model.agent === 'codex'
      ? ['mcp__codex_google_calendar__search_events', { time_min: start, time_max: end }]
      : ['mcp__claude_ai_Google_Calendar__list_events', { startTime: start, endTime: end }]
  const { events = [] } = await callConnector<{ events?: Event[] }>(model, tool, range)
  const lines = events
    .filter(({ status, start: begins }) => status !== 'cancelled' && begins)
    .map((event) => `- **${timeOf(event, days > 1)}** ${event.summary}${place(event)}`)
  if (lines.length === 0) return 'Your calendar is empty then. Shall we use the time for something?'
  const when = days > 1 ? 'the next seven days' : isTomorrow ? 'tomorrow' : 'today'
  return `This is in your calendar for ${when}:\n\n${lines.join('\n')}`
}

function timeOf({ start }: Event, withDay: boolean) {
  // Covers the forms a start can take: plain text, an object with dateTime, or one with only a
  // date.
  const text = typeof start === 'string' ? start : (start?.dateTime ?? start?.date ?? '')
  const time = new Date(text)
  const day = time.toLocaleDateString('en-GB', { weekday: 'short' })
  // A text without a time, or one that ends in exactly T00:00:00, is a whole day. Otherwise the
  // hour is cut from the text itself: T09:30:00+01:00 shows 09:30, the event's own clock, whatever
  // zone this computer is in.
  const isWholeDay = !text.includes('T') || /T00:00:00$/.test(text)
  const hour = isWholeDay ? 'all day' : text.slice(11, 16)
  return withDay ? `${day}, ${hour}` : hour
}

const place = ({ location }: Event) => (location ? `, ${location}` : '')

interface Mail {
  sender: string
  subject: string
  snippet: string
}

async function tellMail(model: Model) {
  await model.say('I am looking through your unread mail.')
  const mails = await (model.agent === 'codex' ? readByIds(model) : readThreads(model))
  if (mails.length === 0) return 'There is nothing unread that I can see.'
  // Each line begins with "1." because Markdown does the counting. The sender loses everything
  // from " <" on, which leaves the name.
  const lines = mails.map(
    ({ sender, subject, snippet }) =>
      `1. **${sender.replace(/ <.*/, '')}**, ${subject}: ${snippet}`,
  )
  return `${mails.length} conversations have unread mail:\n\n${lines.join('\n')}\n\nShall I draft an answer to one of them?`
}

const unread = { query: 'is:unread in:inbox' }

async function readThreads(model: Model) {
  const { threads = [] } = await callConnector<{ threads?: { messages: Mail[] }[] }>(
    model,
    'mcp__claude_ai_Gmail__search_threads',
    unread,
  )
  // The last message stands for its thread, so a thread must have at least one.
  return threads.map(({ messages }) => messages.at(-1)!)
}

interface ListedMail {
  thread_id: string
  snippet: string
  payload: { headers: { name: string; value: string }[] }
}

/** ChatGPT's connector lists only ids. */
async function readByIds(model: Model): Promise<Mail[]> {
  const { message_ids = [] } = await callConnector<{ message_ids?: string[] }>(
    model,
    'mcp__codex_gmail__search_email_ids',
    unread,
  )
  // Without ids there is nothing to read, which saves the second call.
  if (message_ids.length === 0) return []
  const { responses = [] } = await callConnector<{ responses?: ListedMail[] }>(
    model,
    'mcp__codex_gmail__batch_read_email',
    { message_ids },
  )
  // Keeps one mail for each thread, the last in the list. Mails a1, b1, a2 of the threads a and b
  // give a2, b1: a later mail replaces the value but keeps the thread's place.
  const latest = new Map(responses.map((mail) => [mail.thread_id, mail]))
  return [...latest.values()].map(({ snippet, payload }) => {
    const header = (name: string) => payload.headers.find((one) => one.name === name)?.value ?? ''
    return { sender: header('From'), subject: header('Subject'), snippet }
  })
}

function draftReply() {
  return [
    'Here is a draft:',
    '> Dear Ben,',
    '>\n> we build with two floors. Please go ahead with the engineers. Emma will send you the date of the board decision today.',
    '>\n> Best regards  \n> Anna',
    'It commits you to the higher cost of 900,000. If the board should decide first, I would say "subject to the board" in the first sentence.',
  ].join('\n\n')
}

async function searchMemory(model: Model) {
  // The longer phrases stand before the shorter ones they contain, so that "What do we know about
  // Emma?" leaves "Emma?" and not "about Emma?". The question mark goes in the next step. A prompt
  // without any of these words is searched for as a whole.
  const text = model.prompt.replace(
    /^.*?\b(who is|know about|know|find|search for|search|look up|about|promised?)\b\s*/is,
    '',
  )
  const words = text.replace(/[?.!]/g, '').slice(0, 200)
  const found = await model.use<{ title: string; kind: string }[]>('memory_search', { text: words })
  // A result that is not a list counts as nothing found.
  if (!Array.isArray(found) || found.length === 0) {
    return `I find nothing about "${words}" in your memory. Tell me, and I will note it down.`
  }
  const lines = found.slice(0, 5).map(({ title, kind }) => `- **${title}** (${kind})`)
  return `Your memory has this about "${words}":\n\n${lines.join('\n')}`
}

function reflect({ prompt }: Model) {
  // Quotes only the first line, at most 120 characters of it. split returns at least one part, so
  // the first one is there even for an empty prompt.
  const topic = prompt.trim().split('\n')[0]!.slice(0, 120)
  return [
    `You said: "${topic}"`,
    'Three questions would help me here:',
    '1. What has to be decided, and by when?\n2. Who needs to know before it is final?\n3. What would make you change your mind?',
    'I am the model of the demonstration, so my answers are short. Ask me about **your day**, **your mail** or **your memory**.',
  ].join('\n\n')
}

/** Claude's model calls the connectors itself, the other one asks Tavrin to. */
async function callConnector<Result>(model: Model, toolName: string, input: object) {
  if (model.agent === 'codex') {
    return model.use<Result>('connector_tool_call', { toolName, input })
  }
  // The tool is selected by its exact name before it is called; what the search returns is not
  // needed here.
  await model.use('ToolSearch', { query: `select:${toolName}` })
  return model.use<Result>(toolName, input)
}
