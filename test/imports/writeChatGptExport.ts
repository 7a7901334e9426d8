/*
 * Turns sample conversations into the records of a ChatGPT export and packs named contents into a
 * ZIP. `chatGptFiles` makes a record of each conversation and spreads the records over JSON files
 * as the generation wants it. `writeZip` takes such a map from names to contents and streams it to
 * disk.
 */
import { randomBytes } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import type { Generation, SampleConversation } from './makeConversations.ts'

const conversationsPerFile = 100

/** Files of an export by their names. Since 2026, conversations are spread over numbered ones. */
export function chatGptFiles(conversations: SampleConversation[], generation: Generation) {
  const records = conversations.map(chatGptRecord)
  if (generation === 'earlier') return { 'conversations.json': JSON.stringify(records) }
  const files: Record<string, string> = {}
  for (let start = 0; start < records.length; start += conversationsPerFile) {
    // For 250 records, `start` is 0, 100 and 200, which gives `conversations-000.json` to
    // `conversations-002.json`, the last with 50 records. Without records there is no file,
    // whereas the earlier form still has one with an empty list.
    const number = String(start / conversationsPerFile).padStart(3, '0')
    const part = records.slice(start, start + conversationsPerFile)
    files[`conversations-${number}.json`] = JSON.stringify(part)
  }
  return files
}

/** Writes a ZIP; most of a real one are pictures. */
export async function writeZip(
  path: string,
  files: Record<string, string | Buffer>,
  pictureMegabytes = 0,
) {
  const zip = new ZipFile()
  const picture = randomBytes(1_000_000)
  for (let number = 0; number < pictureMegabytes; number++) {
    // Random bytes, stored without compression, make the size predictable: 3 adds three entries of
    // 1,000,000 bytes, all from one buffer.
    zip.addBuffer(picture, `file-${number}.png`, { compress: false })
  }
  for (const [name, content] of Object.entries(files)) zip.addBuffer(Buffer.from(content), name)
  // Tells yazl that no entry follows; without it, the output stream would not end, nor would the
  // pipeline.
  zip.end()
  await pipeline(zip.outputStream, createWriteStream(path))
}

/**
 * Needs at least one exchange, since the times come from the first and the last.
 */
export function chatGptRecord({ id, title, isArchived, exchanges }: SampleConversation) {
  const mapping: Record<string, object> = { root: { id: 'root', parent: null, children: [] } }
  let last = 'root'
  const add = (parent: string, role: string, time: Date, parts: unknown[], more?: object) => {
    const node = `node-${Object.keys(mapping).length}`
    const message = {
      author: { role },
      create_time: time.getTime() / 1000,
      content: { content_type: 'text', parts },
      recipient: 'all',
      metadata: {},
      ...more,
    }
    // `children` stays empty even where a node has some, so the thread can only be followed
    // upwards, through `parent`.
    mapping[node] = { id: node, parent, children: [], message }
    return node
  }
  for (const { question, progress, answer, askedAt, answeredAt } of exchanges) {
    // What the user asked before he changed the question.
    add(last, 'user', askedAt, ['Given up'])
    // Both questions hang from the same parent, but only this one becomes `last`. The way up from
    // `current_node` therefore never meets the one given up.
    last = add(last, 'user', askedAt, [question])
    for (const text of progress) {
      last = add(last, 'assistant', askedAt, [text], { recipient: 'python' })
      last = add(last, 'tool', askedAt, [text])
    }
    last = add(last, 'assistant', answeredAt, [answer])
  }
  return {
    id,
    title,
    create_time: exchanges[0]!.askedAt.getTime() / 1000,
    update_time: exchanges.at(-1)!.answeredAt.getTime() / 1000,
    is_archived: isArchived,
    mapping,
    current_node: last,
  }
}
