import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'

/** A thread pays for its start only when it has more to read than this. */
const fewFiles = 500
const batchSize = 250

type Texts = (string | null)[]

/**
 * The texts of files, in their order and by the batch; null stands for one that cannot be read.
 * Thousands of them take Node's own threads twice as long as one thread that goes from file to file,
 * for each step of each file would wake another of them.
 */
export async function* readTexts(files: string[]): AsyncGenerator<Texts> {
  if (files.length <= fewFiles) {
    yield Promise.all(files.map((file) => readFile(file, 'utf8').catch(() => null)))
    return
  }
  const thread = new Worker(`(${readOnRequest})()`, { eval: true })
  const read = async (start: number): Promise<Texts> => {
    thread.postMessage(files.slice(start, start + batchSize))
    const [texts] = await once(thread, 'message')
    return texts
  }
  try {
    let next = read(0)
    for (let start = batchSize; ; start += batchSize) {
      const texts = await next
      if (texts.length === 0) return
      // The thread reads on while the caller is busy with what it has.
      next = read(start)
      // Should the thread fail meanwhile, the next turn says so.
      next.catch(() => {})
      yield texts
    }
  } finally {
    await thread.terminate()
  }
}

/** The thread gets the source text of this function, so it must use nothing outside itself. */
function readOnRequest() {
  const { readFileSync } = process.getBuiltinModule('node:fs')
  const { parentPort } = process.getBuiltinModule('node:worker_threads')
  const read = (file: string) => {
    try {
      return readFileSync(file, 'utf8')
    } catch {
      return null
    }
  }
  parentPort!.on('message', (files: string[]) => parentPort!.postMessage(files.map(read)))
}
