/*
 * Writes one log for each conversation and one index for all, which alone holds the titles. In a
 * log, each question, step and answer is recorded twice: by `sent` in the form for the model, and
 * by `seenAsText` or `seenAsItem`, as the generation decides, in the form of an event.
 */
import { appendFile, mkdir, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type Generation,
  type SampleConversation,
  type SampleExchange,
  toLines,
} from './makeConversations.ts'

/** Writes Codex's folder, and answers the path of each conversation's file. */
export async function writeCodexSessions(
  root: string,
  conversations: SampleConversation[],
  generation: Generation,
) {
  const paths: string[] = []
  for (const conversation of conversations) {
    const { id, exchanges, isArchived } = conversation
    const startedAt = exchanges[0]!.askedAt.toISOString()
    // Archived conversations share one folder, and the others are sorted by the UTC day on which
    // they began. A start at 2030-05-01T08:00:00.000Z leads to `sessions/2030/05/01` and a file
    // name that begins with `rollout-2030-05-01T08-00-00-`.
    const folder = isArchived
      ? join(root, 'archived_sessions')
      : join(root, 'sessions', ...startedAt.slice(0, 10).split('-'))
    const path = join(folder, `rollout-${startedAt.slice(0, 19).replaceAll(':', '-')}-${id}.jsonl`)
    await mkdir(folder, { recursive: true })
    await writeFile(path, toLines(codexRecords(conversation, generation)))
    const { answeredAt } = exchanges.at(-1)!
    // Has to follow the write, which sets the file's time to now; this sets it back to the last
    // answer.
    await utimes(path, answeredAt, answeredAt)
    paths.push(path)
  }
  const titles = conversations.map(({ id, title }) => ({ id, thread_name: title }))
  // Appending keeps the titles of an earlier call for the same root.
  await appendFile(join(root, 'session_index.jsonl'), toLines(titles))
  return paths
}

function codexRecords({ id, folder, exchanges }: SampleConversation, generation: Generation) {
  const { askedAt } = exchanges[0]!
  // The instructions alone have 12,000 characters, and all of this is one line. A reader that
  // takes only a short beginning of the file gets no whole record.
  const about = {
    id,
    timestamp: askedAt.toISOString(),
    cwd: folder,
    originator: 'codex_cli_rs',
    base_instructions: { text: 'You are a coding agent. '.repeat(500) },
  }
  return [
    record(askedAt, 'session_meta', about),
    // The program's own words, sent in the user's name.
    sent(askedAt, 'user', `<environment_context>${folder}</environment_context>`),
    ...exchanges.flatMap((exchange) => exchangeRecords(exchange, generation)),
  ]
}

function exchangeRecords(exchange: SampleExchange, generation: Generation) {
  const { question, progress, answer, askedAt, answeredAt } = exchange
  const seen = generation === 'current' ? seenAsItem : seenAsText
  // The two records of a text are neighbours, but their order varies: a question is first sent and
  // then seen, a step or an answer first seen and then sent.
  return [
    sent(askedAt, 'user', question),
    seen(askedAt, 'user', question),
    ...progress.flatMap((text) => [
      seen(askedAt, 'assistant', text, 'commentary'),
      sent(askedAt, 'assistant', text, 'commentary'),
      record(askedAt, 'response_item', { type: 'function_call', name: 'shell', arguments: '{}' }),
      record(askedAt, 'response_item', { type: 'function_call_output', output: text }),
    ]),
    record(answeredAt, 'event_msg', { type: 'token_count', info: null }),
    seen(answeredAt, 'assistant', answer, 'final_answer'),
    sent(answeredAt, 'assistant', answer, 'final_answer'),
  ]
}

type Role = 'user' | 'assistant'

function record(time: Date, type: string, payload: object) {
  return { timestamp: time.toISOString(), type, payload }
}

/** As the model got or gave it. */
function sent(time: Date, role: Role, text: string, phase?: string) {
  const type = role === 'user' ? 'input_text' : 'output_text'
  // Messages of the user come without a `phase`, and `JSON.stringify` leaves out a key that is
  // undefined.
  return record(time, 'response_item', { type: 'message', role, phase, content: [{ type, text }] })
}

function seenAsText(time: Date, role: Role, message: string, phase?: string) {
  const type = role === 'user' ? 'user_message' : 'agent_message'
  return record(time, 'event_msg', { type, message, phase })
}

/**
 * The type of the content is `text` for the user but `Text` for the assistant, so a reader that
 * compares exactly has to know both.
 */
function seenAsItem(time: Date, role: Role, text: string, phase?: string) {
  const item =
    role === 'user'
      ? { type: 'UserMessage', content: [{ type: 'text', text }] }
      : { type: 'AgentMessage', content: [{ type: 'Text', text }], phase }
  return record(time, 'event_msg', { type: 'item_completed', item })
}
