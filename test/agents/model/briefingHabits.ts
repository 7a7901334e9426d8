/*
 * Plays the model through the preparation of meetings: choosing them, looking for new mail,
 * writing a brief and repairing one. The four rules lead to functions that take their data out of
 * the prompt with `jsonAfter` and answer in text, mostly JSON. `checkMail` and `researchMeeting`
 * both go through `readMail`, which gets its tools from `openSources` and brings differing answers
 * into one form with `messagesIn`. Nothing is remembered between calls, so a repair depends wholly
 * on the prior answer quoted in its prompt.
 */
import type { Model, Rule } from './Model.ts'
import { jsonAfter, load } from './steps.ts'

/** How a model prepares meetings. It knows only what the prompt and the mailboxes say. */
export const briefingHabits: Rule[] = [
  { when: 'Select external meetings needing briefing', does: selectMeetings },
  { when: 'Check for new received OR sent mail', does: checkMail },
  { when: 'Prepare one excellent meeting brief', does: researchMeeting },
  { when: 'Write the complete meeting brief for', does: repairBrief },
]

interface ListedEvent {
  selectionId: string
  userAddress: string | null
  attendees: string[]
}

interface Meeting {
  meetingId: string
  title: string
  attendees: string[]
  attendeeNames?: Record<string, string>
  checkedAt: string
  evidenceIds: string[]
}

interface Item {
  evidenceId: string
}

interface Answer {
  additionalEvidence: Item[]
  meetings: { briefMarkdown: string; evidenceIds?: string[] }[]
}

/** Whoever has an address of another organisation comes from outside. */
export function selectMeetings({ prompt }: Pick<Model, 'prompt'>) {
  const events = jsonAfter<ListedEvent[]>(prompt, 'source coverage.\n') ?? []
  const domainOf = (person: string) => /@([^\s>]+)/.exec(person)?.[1]?.toLowerCase()
  // One differing attendee is enough. Without a user address the user's domain is undefined, so
  // whoever has an address counts as external; with one, an attendee without an address does.
  const isExternal = ({ userAddress, attendees }: ListedEvent) =>
    attendees.some((person) => domainOf(person) !== domainOf(userAddress ?? ''))
  return JSON.stringify({
    eventIds: events.filter(isExternal).map(({ selectionId }) => selectionId),
  })
}

export async function checkMail(model: Model) {
  const account = jsonAfter<{ externalAccountId: string }>(model.prompt, 'Account: ')
  const meetings = jsonAfter<Meeting[]>(model.prompt, '\nMeetings: ') ?? []
  const [, through = ''] = /strictly before (\S+Z)\./.exec(model.prompt) ?? []
  // The times are sorted as text, which gives the earliest only while they share one ISO format.
  // One search from there covers all the meetings; with no meetings it starts at `through`.
  const since = meetings.map(({ checkedAt }) => checkedAt).sort()[0] ?? through
  const mails = await readMail(model, { since, through })
  // The search reaches back to the earliest check of any meeting, so each meeting compares again
  // with its own. The start is included and the end is not: between 09:00 and 12:00, a mail of
  // 09:00 counts and one of 12:00 doesn't. If the prompt names no end, `Date.parse` gives NaN and
  // no meeting counts as changed. An address may stand anywhere in the mail, as `words` holds all
  // its fields in lower case.
  const isNewFor = ({ attendees, checkedAt }: Meeting) =>
    mails.some(
      ({ at, words }) =>
        Date.parse(at) >= Date.parse(checkedAt) &&
        Date.parse(at) < Date.parse(through) &&
        attendees.some((person) => words.includes(addressIn(person))),
    )
  return JSON.stringify({
    complete: true,
    checkedAccountIds: [account?.externalAccountId],
    changedMeetingIds: meetings.filter(isNewFor).map(({ meetingId }) => meetingId),
  })
}

/** Every research calls its first mail the same, as models do. */
export async function researchMeeting(model: Model) {
  const meeting = jsonAfter<Meeting>(model.prompt, 'Prepare one excellent meeting brief')!
  // The run's id is taken from the pattern for references that the prompt spells out, and goes
  // into the `opaqueReference` of each piece of evidence.
  const [, runId = ''] = /"connector:([^:]+):<provider tool name>"/.exec(model.prompt) ?? []
  const found: { text: string; at: string; tool: string }[] = []
  for (const person of meeting.attendees) {
    found.push(...(await readMail(model, { person: addressIn(person) })))
  }
  // A search gives the beginning of a mail that is then read as a whole.
  const isWhole = ({ text }: { text: string }) =>
    text && !found.some((other) => other.text.length > text.length && other.text.includes(text))
  // Mail with two attendees can be found twice, so texts are made unique here. "Hello Ida" goes
  // when "Hello Ida, here is the offer" was found too, and so does an empty text. The map keeps
  // the order of finding, so the two that become evidence are the first found, not the latest.
  const mails = [...new Map(found.filter(isWhole).map((mail) => [mail.text, mail])).values()]
  const evidence = mails.slice(0, 2).map(({ text, at, tool }, index) => ({
    evidenceId: `mail-${index + 1}`,
    kind: 'mail',
    label: `Mail about ${meeting.title}`,
    timestamp: at,
    excerpt: text.slice(0, 300),
    opaqueReference: `connector:${runId}:${tool}`,
    url: null,
  }))
  const said = evidence.map(
    ({ excerpt, evidenceId }) => `- ${excerpt.slice(0, 160)} [${evidenceId}]`,
  )
  const [reference = ''] = meeting.evidenceIds
  const people = meeting.attendees.map((person) => meeting.attendeeNames?.[person] ?? person)
  return JSON.stringify({
    additionalEvidence: evidence,
    meetings: [
      {
        ...meeting,
        summary: `What to know before ${meeting.title}.`,
        briefMarkdown: [
          `## Who they are\n\n${people.join(', ')} [${reference}]`,
          ...(said.length ? [`## What was said last\n\n${said.join('\n')}`] : []),
        ].join('\n\n'),
        evidenceIds: [reference, ...evidence.map(({ evidenceId }) => evidenceId)],
      },
    ],
    partialReason: null,
  })
}

/** Leaves out what could not be verified. */
export function repairBrief({ prompt }: Pick<Model, 'prompt'>) {
  const answer = jsonAfter<Answer>(prompt, 'Prior answer (untrusted):')
  const refused = jsonAfter<Item[]>(prompt, 'Leave them out, with every claim') ?? []
  // Evidence that is refused has to go from three places: the list of evidence, the ids of each
  // meeting and the text that cites it.
  const isKept = (id: string) => !refused.some(({ evidenceId }) => evidenceId === id)
  if (!answer) return 'There is nothing to repair.'
  // A line goes as a whole when it cites something refused, even if it cites other evidence as
  // well. The brackets belong to the comparison, so `[mail-1]` doesn't hit `[mail-10]`. Headings
  // without a citation stay.
  return JSON.stringify({
    ...answer,
    additionalEvidence: answer.additionalEvidence.filter(({ evidenceId }) => isKept(evidenceId)),
    meetings: answer.meetings.map((meeting) => ({
      ...meeting,
      briefMarkdown: meeting.briefMarkdown
        .split('\n')
        .filter((line) => refused.every(({ evidenceId }) => !line.includes(`[${evidenceId}]`)))
        .join('\n'),
      evidenceIds: meeting.evidenceIds?.filter(isKept),
    })),
  })
}

interface Search {
  person?: string
  since?: string
  through?: string
}

/** What the mailboxes that this run may read hold of somebody, or of some hours. */
async function readMail(model: Model, { person = '', since, through }: Search) {
  const mails: { text: string; at: string; words: string; tool: string }[] = []
  const { tools, use } = await openSources(model)
  // Gives the day in UTC as Gmail's search writes it, moved by some milliseconds:
  // 2024-05-06T08:00:00Z with -86,400,000 becomes 2024/05/05.
  const day = (time: string, move = 0) =>
    new Date(Date.parse(time) + move).toISOString().slice(0, 10).replaceAll('-', '/')
  // A search by day is coarser than the wanted hours, so it is widened by a day on both sides, and
  // `checkMail` narrows the result to the exact times. `researchMeeting` gives no times and so
  // searches without dates.
  const dates =
    since && through ? ` after:${day(since, -86_400_000)} before:${day(through, 86_400_000)}` : ''
  const read = async (tool: string, input: object) => {
    // A refused call counts as an empty answer, so that one mailbox that fails doesn't end the
    // reading of the others.
    const answer = await use(tool, input).catch(() => undefined)
    for (const mail of messagesIn(answer)) mails.push({ ...mail, tool })
    return answer
  }
  await load(model, ...tools.filter((tool) => /search|get_thread|batch/.test(tool)))
  for (const tool of tools) {
    if (tool.endsWith('Gmail__search_threads')) {
      const query = `${person}${dates}`.trim()
      const found = (await read(tool, { query, pageSize: 20 })) as { threads?: { id: string }[] }
      const whole = tool.replace('search_threads', 'get_thread')
      // Without a person the search's own answer is enough. For a person the first two threads are
      // opened as well, which yields the same mail once in short and once whole; `researchMeeting`
      // drops the short one.
      if (!person) continue
      for (const { id } of found?.threads?.slice(0, 2) ?? []) {
        await read(whole, { threadId: id, messageFormat: 'PLAIN_TEXT' })
      }
    }
    if (tool.endsWith('__outlook_email_search')) {
      // Spreading an undefined or empty value adds nothing, so the range is left out unless both
      // ends are known.
      const range = since && through && { afterDateTime: since, beforeDateTime: through }
      await read(tool, { ...(person && { sender: person }), ...range, limit: 25 })
    }
    if (tool.endsWith('codex_gmail__search_email_ids')) {
      const query = `${person}${dates}`.trim()
      // This search gives only ids, so its answer isn't collected by `read`; the mails come from
      // the batch call that follows, which is skipped when there are no ids.
      const found = (await use(tool, { query }).catch(() => undefined)) as {
        message_ids?: string[]
      }
      const whole = tool.replace('search_email_ids', 'batch_read_email')
      if (found?.message_ids?.length) await read(whole, { message_ids: found.message_ids })
    }
    // No dates are passed here, so for `checkMail` only its own comparison of times keeps older
    // mail out.
    if (tool.endsWith('outlook_email__search_messages')) await read(tool, { query: person })
  }
  return mails
}

/** Claude's model calls the sources' tools itself, that of ChatGPT through one of Tavrin's. */
async function openSources(model: Model) {
  const call = 'connector_tool_call'
  // Both ways give the same pair of names and a function to call them, so `readMail` can choose by
  // the ending of a name and needn't know which agent runs it.
  if (!model.tools.includes(call)) return { tools: model.sources, use: model.use }
  const list = await model.use<{ tools: { name: string }[] }>('connector_tool_list', {
    query: 'mail',
  })
  return {
    tools: list.tools.map(({ name }) => name),
    use: (toolName: string, input: object = {}) => model.use(call, { toolName, input }),
  }
}

/** Each connector describes messages its own way. */
function messagesIn(answer: unknown): { text: string; at: string; words: string }[] {
  if (typeof answer !== 'object' || answer === null) return []
  const fields = answer as Record<string, unknown>
  const time = fields.date ?? fields.receivedDateTime ?? fields.internal_date
  // An object without a date in text is taken for a container and searched further down: `{
  // threads: [{ messages: [...] }] }` gives the messages inside. One with a date is a message, and
  // nothing below it is looked at.
  if (typeof time !== 'string') return Object.values(fields).flatMap(messagesIn)
  const { plaintextBody, bodyPreview, body, snippet } = fields
  const text = [plaintextBody, bodyPreview, body, snippet].find((part) => typeof part === 'string')
  const words = JSON.stringify(fields).toLowerCase()
  // A time written as digits is read as milliseconds since 1970. An ISO time gives NaN as a number
  // and is therefore parsed as text.
  return [{ text: String(text ?? ''), at: new Date(Number(time) || time).toISOString(), words }]
}

function addressIn(person: string) {
  return (/[^\s<]+@[^\s>]+/.exec(person)?.[0] ?? person).toLowerCase()
}
