import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'

/**
 * The floor of a change: puts the same bytes into the same files as the workspace's only change so far
 * did, and waits as often until they are on the disk.
 */
export function makePlainChange(root: string, folder: string) {
  const place = (name: string) => join(root, '.tav', name)
  const firstIn = (name: string) => readFileSync(join(place(name), readdirSync(place(name))[0]!))
  const document = firstIn('history/content')
  const record = firstIn('history/mutations')
  const ledgerLine = readFileSync(place('actions/ledger.jsonl'))
  const revisions = firstIn('indexes')
  const identities = readFileSync(place('identities.json'))
  mkdirSync(folder)
  let count = 0

  return () => {
    count += 1
    replace(`content-${count}`, document)
    replace('document', document)
    replace(`record-${count}`, record)
    write('ledger', 'a', ledgerLine)
    replace('revisions', revisions, false)
    replace('identities', identities)
  }

  /** Beside the old file first: a crash must not leave half of one. */
  function replace(name: string, content: Buffer, isDurable = true) {
    write(`${name}.new`, 'w', content, isDurable)
    renameSync(join(folder, `${name}.new`), join(folder, name))
  }

  function write(name: string, mode: 'w' | 'a', content: Buffer, isDurable = true) {
    const file = openSync(join(folder, name), mode)
    writeSync(file, content)
    if (isDurable) fsyncSync(file)
    closeSync(file)
  }
}
