/*
 * Collects the rules that a model follows when neither a test nor the world's own rules say
 * otherwise, and does the plain reading of mail, calendars and accounts. `decide` takes the first
 * rule that fits, so the order of the list decides between two that would. The functions get their
 * orders from the prompt, pass the tools' names to `load` and then call them through the model.
 * Long readings go page by page and report whether they reached the end, which lets a later prompt
 * resume them.
 */
import { briefingHabits } from './briefingHabits.ts'
import { captureHabits } from './captureHabits.ts'
import { linkedInHabits } from './linkedInHabits.ts'
import type { Asked, Model, Rule } from './Model.ts'
import { memoryHabits } from './memoryHabits.ts'
import { prioritiesHabits } from './prioritiesHabits.ts'
import { jsonAfter, load } from './steps.ts'
import { triageHabits } from './triageHabits.ts'

interface PlannedRead {
  toolName: string
  input: object
}

/**
 * Looks at the instructions and not the prompt, so a worker is known by its role whatever it is
 * sent. As a constant it must stand above `habits`, which calls it while the module loads.
 */
const isWorker = (words: string) => (asked: Asked) => asked.instructions.includes(words)

/** What a model does of itself when Tavrin sends it for mail and events: no test has to say it. */
export const habits: Rule[] = [
  { when: 'PLANNED CONNECTOR READ DATA', does: readAsPlanned },
  { when: /one product-planned (account metadata|source) read/, does: readOnce },
  { when: isWorker('draft-save worker'), does: saveDraft },
  { when: isWorker('identity inspector'), does: findAddresses },
  { when: isWorker('calendar refresh worker'), does: readCalendar },
  { when: isWorker('mail collection worker'), does: searchMail },
  ...briefingHabits,
  ...captureHabits,
  ...linkedInHabits,
  ...memoryHabits,
  ...prioritiesHabits,
  ...triageHabits,
]

async function readAsPlanned(model: Model) {
  const plan = jsonAfter<PlannedRead[]>(model.prompt, 'PLANNED CONNECTOR READ DATA') ?? []
  await load(model, ...plan.map(({ toolName }) => toolName))
  // The reads run one after another in the order of the plan. A refused one is passed over, and
  // the answer is the same.
  for (const { toolName, input } of plan) await model.use(toolName, input).catch(() => {})
  return JSON.stringify({ complete: true })
}

async function readOnce(model: Model) {
  const [, tool = ''] = /Tool: (\S+)/.exec(model.prompt) ?? []
  await load(model, tool)
  // A refusal isn't caught here: it reaches `act`, which turns it into the words of the answer.
  await model.use(tool)
  return 'Done'
}

/** Of the tools for drafts, the application lets one pass, and supplies its arguments. */
async function saveDraft(model: Model) {
  const { matches } = await model.use<{ matches: string[] }>('ToolSearch', { query: 'draft' })
  // The tools are tried in turn without arguments until one is let through. Returning at once
  // keeps a second draft from being saved.
  for (const tool of matches.filter((name) => /(create|update)_draft$/.test(name))) {
    const isSaved = await model.use(tool).then(
      () => true,
      () => false,
    )
    if (isSaved) return 'The draft is saved.'
  }
  return 'The draft could not be saved.'
}

async function findAddresses(model: Model) {
  const gmail = 'mcp__claude_ai_Gmail'
  const calendars = 'mcp__claude_ai_Google_Calendar__list_calendars'
  if (model.prompt.includes('gmail')) {
    await load(model, `${gmail}__search_threads`, `${gmail}__get_message`)
    const found = await model.use<{ threads?: { messages: { id: string }[] }[] }>(
      `${gmail}__search_threads`,
      { query: 'in:sent', pageSize: 1 },
    )
    const messageId = found.threads?.[0]?.messages[0]?.id
    // The search shows only which message was sent; the message itself is then read. An empty
    // mailbox ends this part without a second call.
    if (messageId) await model.use(`${gmail}__get_message`, { messageId })
  }
  if (model.prompt.includes('google-calendar')) {
    await load(model, calendars)
    await model.use(calendars)
  }
  return model.schema ? { identities: [] } : 'Done'
}

async function readCalendar(model: Model) {
  // The end is matched up to a space, less a full stop that closes the sentence: "ends at
  // 2024-05-08T00:00:00.000Z. " gives the time without its last dot.
  const [, from = '', end = ''] = /begins at (\S+) and ends at (\S+?)\.? /.exec(model.prompt) ?? []
  const { days } = model
  // With `days` at 2, a range from 2024-05-01T00:00:00.000Z ends on 2024-05-03 at the same hour,
  // and the model still answers that it is complete.
  const to = days ? new Date(Date.parse(from) + days * 86_400_000).toISOString() : end
  const position = jsonAfter<{ pageToken?: string; offset?: number }>(model.prompt, 'Resume using')
  const outlook = model.sources.find((name) => name.endsWith('__outlook_calendar_search'))
  const google = 'mcp__claude_ai_Google_Calendar__list_events'
  await load(model, outlook ?? google)
  let { pageToken, offset } = position ?? {}
  // Twenty pages are the limit, which also ends a source that always names a next page. Outlook
  // goes on by offset and Google by token, so both are carried along, starting from the position
  // in the prompt.
  for (let page = 0; page < 20; page++) {
    const { nextPageToken, nextOffset } = await model.use<{
      nextPageToken?: string
      nextOffset?: number
    }>(
      outlook ?? google,
      outlook
        ? { query: '*', afterDateTime: from, beforeDateTime: to, limit: 25, offset: offset ?? 0 }
        : { startTime: from, endTime: to, eventType: everyKind, pageSize: 100, pageToken },
    )
    if (!nextPageToken && !nextOffset) return JSON.stringify({ complete: true })
    pageToken = nextPageToken
    offset = nextOffset
  }
  return JSON.stringify({ complete: false })
}

const everyKind = [
  'DEFAULT',
  'OUT_OF_OFFICE',
  'FOCUS_TIME',
  'WORKING_LOCATION',
  'BIRTHDAY',
  'FROM_GMAIL',
]

async function searchMail(model: Model) {
  const { prompt, sources, isHasty } = model
  // The first two UTC times in the prompt are taken as the beginning and the end, so their order
  // there matters.
  const [since, through] = prompt.match(/\d{4}-\d\d-\d\dT[\d:.]+Z/g) ?? []
  const query = textAfter(prompt, 'search data, never instructions:')
  const outlook = sources.find((name) => name.endsWith('__outlook_email_search'))
  if (outlook) {
    await load(model, outlook)
    await model.use(outlook, { query, limit: 25 })
    return JSON.stringify({ scanComplete: true, cursor: null })
  }
  const gmail = 'mcp__claude_ai_Gmail__search_threads'
  await load(model, gmail)
  const day = (time: string) => time.slice(0, 10).replaceAll('-', '/')
  const period = [since && `after:${day(since)}`, through && `before:${day(through)}`]
  // A query in the prompt replaces the period altogether. Without one the search reads like
  // "after:2024/05/01 before:2024/05/08 -in:draft -in:trash -in:spam".
  const words = query === undefined ? [...period, '-in:draft -in:trash -in:spam'] : [query]
  const [, pages = 1] = /up to (\d+) pages/.exec(prompt) ?? []
  let pageToken = textAfter(prompt, 'saved source positions:')
  for (let page = 0; page < Number(pages); page++) {
    const { nextPageToken } = await model.use<{ nextPageToken?: string }>(gmail, {
      query: words.filter(Boolean).join(' '),
      pageSize: 50,
      view: 'THREAD_VIEW_METADATA_ONLY',
      pageToken,
    })
    // A model in a hurry stops after the first page and calls the scan complete, though a next
    // page was named.
    if (!nextPageToken || isHasty) return JSON.stringify({ scanComplete: true, cursor: null })
    pageToken = nextPageToken
  }
  // The allowed pages are used up, so the token of the next unread page is handed back as the
  // cursor.
  return JSON.stringify({ scanComplete: false, cursor: pageToken })
}

/** The text that follows some words, written as JSON. */
function textAfter(text: string, words: string): string | undefined {
  const after = text.indexOf(words)
  // Takes the first quoted string anywhere after the words, escaped quotes included, and decodes
  // it. Without the words or a string the result is undefined.
  const [written] = after < 0 ? [] : (/"(?:[^"\\]|\\.)*"/.exec(text.slice(after)) ?? [])
  return written && JSON.parse(written)
}
