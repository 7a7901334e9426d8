import { resolve } from 'node:path'
import { KeyedSerialQueue } from '../../KeyedSerialQueue.ts'

const queue = new KeyedSerialQueue()

/** Orders the writes of one file inside this process. The work receives the absolute path. */
export function runSerialByPath<T>(path: string, work: (absolutePath: string) => T | Promise<T>) {
  const absolutePath = resolve(path)
  const key = process.platform === 'win32' ? absolutePath.toLowerCase() : absolutePath
  return queue.run(key, () => work(absolutePath))
}
