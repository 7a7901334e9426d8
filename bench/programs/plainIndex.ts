import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import MiniSearch from 'minisearch'

// The floor of opening a workspace: reads and hashes every document, then indexes the texts. Answers
// after how many milliseconds each was done, and how many megabytes the process then has.
const [folder = ''] = process.argv.slice(2)
const start = performance.now()
const documents = readdirSync(folder, { encoding: 'utf8', recursive: true })
  .filter((path) => path.endsWith('.md'))
  .map((id) => {
    const text = readFileSync(join(folder, id), 'utf8')
    return { id, text, revision: createHash('sha256').update(text).digest('hex') }
  })
const reading = performance.now() - start
const index = new MiniSearch({ fields: ['text'] })
index.addAll(documents)
const indexing = performance.now() - start
globalThis.gc!()
process.send!({ reading, indexing, megabytes: process.memoryUsage.rss() / 1e6 })
// Until then everything must stay in memory.
process.on('message', () => [documents, index])
