/*
 * Measures the import of conversations from a large ZIP export and from a large bundle, each
 * against little more than parsing the JSON inside. The files are made first and lie in a folder
 * that is removed at the exit. For the bundle it also looks at how long reading keeps the event
 * loop from other work.
 */
import { closeSync, mkdtempSync, openSync, readFileSync, readSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inflateRawSync } from 'node:zlib'
import { openPromise } from 'yauzl'
import { ChatGptExportSource } from '../src/conversation-import-worker/chatgpt/ChatGptExportSource.ts'
import { ConversationBundleFile } from '../src/shared/node/conversations/ConversationBundleFile.ts'
import { makeConversations } from '../test/imports/makeConversations.ts'
import { chatGptFiles, writeZip } from '../test/imports/writeChatGptExport.ts'
import { makeTransferRecord } from '../test/support/makeTransferRecord.ts'
import { medianTimes, report } from './report.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))

await measureExport()
await measureBundle()

/** A ZIP of 915 MB, of which 100 MB are conversations and the rest pictures. */
async function measureExport() {
  const path = join(folder, 'export.zip')
  const conversations = makeConversations(6900, { exchanges: 6, textLength: 1000 })
  await writeZip(path, chatGptFiles(conversations, 'earlier'), 880)
  const content = await findContent(path)
  const [opening, plain] = await medianTimes(
    5,
    () => new ChatGptExportSource(null).selectFile(path),
    () => {
      // Only the compressed bytes of the one entry are read, from their place in the file. ZIP
      // entries hold raw deflate data, hence inflateRawSync, and a chunk as large as the result
      // spares it from joining many small ones.
      const bytes = Buffer.alloc(content.length)
      const file = openSync(path, 'r')
      readSync(file, bytes, 0, bytes.length, content.start)
      closeSync(file)
      JSON.parse(String(inflateRawSync(bytes, { chunkSize: content.size })))
    },
  )
  report(
    'Opening a large export, against inflating and parsing its conversations',
    opening,
    plain,
    1.5,
  )
}

async function findContent(path: string) {
  // With autoClose off, the file stays open until it is closed here, after the entry's header has
  // been read.
  const zip = await openPromise(path, { autoClose: false })
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName !== 'conversations.json') continue
    // The directory at the end of a ZIP tells where an entry's local header begins, but not how
    // long that header is. It has to be read to find the first byte of data.
    const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true })
    zip.close()
    return { start: fileDataStart, length: entry.compressedSize, size: entry.uncompressedSize }
  }
  throw new Error('There are no conversations.')
}

/** 8,000 conversations, as large as an export may be. */
async function measureBundle() {
  const path = join(folder, 'large.tav-conversations')
  const answer = 'Half a page of text, as answers have it. '.repeat(28)
  // A generator makes each record when the writer asks for it.
  const records = async function* () {
    for (let number = 0; number < 8000; number++) {
      const record = makeTransferRecord(`Conversation ${number}`, 5)
      for (const event of record.events) if (event.type === 'assistant') event.text = answer
      yield record
    }
  }
  const bundles = new ConversationBundleFile()
  await bundles.write(path, 'workspace', records())

  const [reading, plain] = await medianTimes(
    5,
    () => bundles.read(path, () => {}),
    () => {
      JSON.parse(readFileSync(path, 'utf8'))
    },
  )
  report('Reading a large bundle, against parsing it', reading, plain, 3)

  const pauses: number[] = []
  let last = performance.now()
  // The timer can run only when the event loop is free, so a long gap between two ticks is a
  // pause. Ticks at 100, 101 and 161 ms give pauses of 1 and 60.
  const clock = setInterval(() => {
    const now = performance.now()
    pauses.push(now - last)
    last = now
  })
  await bundles.read(path, () => {})
  clearInterval(clock)
  report('The longest pause meanwhile, against 50 ms', Math.max(...pauses), 50, 1)
}
