/*
 * Lays out each conversation as a JSON file of metadata and, beside it, a folder of the same name
 * with the log in `audit.jsonl`. `claudeDesktopRecords` builds the records of that log in the
 * order in which things were said. The generation decides whether an account folder lies in
 * between, which fields the metadata has and what form a question takes.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Generation, type SampleConversation, toLines } from './makeConversations.ts'

/** Writes the desktop application's sessions, and answers the path of each one's log. */
export async function writeClaudeDesktopSessions(
  root: string,
  conversations: SampleConversation[],
  generation: Generation,
) {
  const paths: string[] = []
  for (const conversation of conversations) {
    const { id, title, folder, isArchived, exchanges } = conversation
    const sessionId = `local_${id}`
    // A folder of sessions is what the import calls a project.
    const place = join(root, generation === 'current' ? 'account' : '', folder.split('/').at(-1)!)
    // Also makes `place`, which the metadata file needs next. For the folder
    // `/home/ana/Code/garden` that is `account/garden` below the root, or just `garden` in the
    // earlier generation, as `join` drops the empty part.
    await mkdir(join(place, sessionId), { recursive: true })
    const metadata = {
      sessionId,
      title,
      createdAt: exchanges[0]!.askedAt.getTime(),
      lastActivityAt: exchanges.at(-1)!.answeredAt.getTime(),
      isArchived,
      userSelectedFolders: [folder],
      ...(generation === 'current' && { sessionType: 'cowork', scheduledTaskId: null }),
    }
    await writeFile(join(place, `${sessionId}.json`), JSON.stringify(metadata))
    const path = join(place, sessionId, 'audit.jsonl')
    await writeFile(path, toLines(claudeDesktopRecords(conversation, generation)))
    paths.push(path)
  }
  return paths
}

function claudeDesktopRecords({ exchanges }: SampleConversation, generation: Generation) {
  // Starts over with each conversation, so a record's `uuid` is unique only within its own log.
  let count = 0
  const record = (time: Date, role: string, content: unknown, id?: string) => ({
    uuid: `record-${count++}`,
    timestamp: time.toISOString(),
    message: { role, content, id },
  })
  return exchanges.flatMap(({ question, progress, answer, askedAt, answeredAt }, exchange) => {
    const id = `message-${exchange}`
    return [
      record(
        askedAt,
        'user',
        generation === 'current' ? [{ type: 'text', text: question }] : question,
      ),
      ...progress.flatMap((text, step) => {
        const toolUse = { type: 'tool_use', id: `call-${step}`, name: 'Read' }
        // One message of the assistant, spread over three records for thought, text and tool call,
        // which share an id such as `message-0-0`. The result comes back in the role of the user,
        // though he typed nothing, and without an id.
        return [
          record(askedAt, 'assistant', [{ type: 'thinking', thinking: 'Hm.' }], `${id}-${step}`),
          record(askedAt, 'assistant', [{ type: 'text', text }], `${id}-${step}`),
          record(askedAt, 'assistant', [toolUse], `${id}-${step}`),
          record(askedAt, 'user', [{ type: 'tool_result', content: text }]),
        ]
      }),
      record(answeredAt, 'assistant', [{ type: 'text', text: answer }], id),
    ]
  })
}
