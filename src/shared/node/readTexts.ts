import { once } from 'node:events'
import { readFile, stat } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'

/** A thread pays for its start only when it has more to read than this. */
const fewFiles = 500
const batchSize = 250

interface FoundFile {
  text: string
  /** When it was written, in milliseconds since the epoch. */
  writtenAt: number
}
type Found = (FoundFile | null)[]

/** The texts of files, in their order and by the batch; null stands for one that cannot be read. */
export async function* readTexts(files: string[]) {
  for await (const found of readFiles(files)) yield found.map((file) => file?.text ?? null)
}

/**
 * The same with the times of the files. Thousands of them take Node's own threads twice as long as one thread that goes from file to file,
 * for each step of each file would wake another of them.
 */
export async function* readFiles(files: string[]): AsyncGenerator<Found> {
  if (files.length <= fewFiles) {
    yield Promise.all(files.map((file) => readOne(file).catch(() => null)))
    return
  }
  const thread = new Worker(`(${readOnRequest})()`, { eval: true })
  const read = async (start: number): Promise<Found> => {
    thread.postMessage(files.slice(start, start + batchSize))
    const [found] = await once(thread, 'message')
    return found
  }
  try {
    let next = read(0)
    for (let start = batchSize; ; start += batchSize) {
      const found = await next
      if (found.length === 0) return
      // The thread reads on while the caller is busy with what it has.
      next = read(start)
      // Should the thread fail meanwhile, the next turn says so.
      next.catch(() => {})
      yield found
    }
  } finally {
    await thread.terminate()
  }
}

async function readOne(file: string): Promise<FoundFile> {
  const [text, { mtimeMs }] = await Promise.all([readFile(file, 'utf8'), stat(file)])
  return { text, writtenAt: mtimeMs }
}

/** The thread gets the source text of this function, so it must use nothing outside itself. */
function readOnRequest() {
  const { readFileSync, statSync } = process.getBuiltinModule('node:fs')
  const { parentPort } = process.getBuiltinModule('node:worker_threads')
  const read = (file: string) => {
    try {
      return { text: readFileSync(file, 'utf8'), writtenAt: statSync(file).mtimeMs }
    } catch {
      return null
    }
  }
  parentPort!.on('message', (files: string[]) => parentPort!.postMessage(files.map(read)))
}
