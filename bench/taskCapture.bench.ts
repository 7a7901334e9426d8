/*
 * Plays the reading of a mailbox turn by turn and saves the grown progress after each turn into a
 * map that stands in for the staging files. It then compares the size of what is left in the map
 * with the size of the mail texts, and prints the time and the amount written per run of all
 * turns. The map and the counter outlive the turns, while the stores on top are made anew for
 * each.
 */
import { CaptureSourceRecords } from '../src/tasks/capture/staging/CaptureSourceRecords.ts'
import { SourceRecordSnapshotStore } from '../src/tasks/capture/staging/SourceRecordSnapshotStore.ts'
import type { MailCaptureProgress } from '../src/tasks/capture/staging/sourceInventory.ts'
import { makeMailMessage, makeMailThread } from '../test/support/mailThreads.ts'
import { report } from './report.ts'

// A mailbox is read 16 threads a turn, and each turn saves how far it has come.
const threads = Array.from({ length: 2000 }, (_, index) =>
  makeMailThread(`thread-${index}`, [
    makeMailMessage(`${index}-1`, { text: `Mail ${index}. `.repeat(500) }),
  ]),
)
const [from, through] = ['2030-04-01T00:00:00.000Z', '2030-05-01T00:00:00.000Z']
const saved = new Map<string, string>()
let written = 0
const began = performance.now()
// The count runs 16, 32 and so on up to 2,000, which makes 125 turns. The number of threads has to
// stay a multiple of 16, or the last threads would not be saved and the number of turns would be a
// fraction.
for (let count = 16; count <= threads.length; count += 16) {
  const stages = {
    read: async (key: string) => saved.get(key) ?? null,
    async write(key: string, value: string) {
      // Adds up overwritten values too, so this is the total of all writes, whereas the map keeps
      // the last value of each key.
      written += value.length
      saved.set(key, value)
    },
    remove: async (key: string) => saved.delete(key),
  }
  const signal = new AbortController().signal
  // A new store in each turn has no memory of earlier ones and can learn what is already saved
  // just from the stages.
  const store = new SourceRecordSnapshotStore({ stages, signal, assertCurrent() {} })
  const listed = threads.slice(0, count)
  const progress: MailCaptureProgress = {
    access: {
      providerId: 'anthropic',
      connectorId: 'gmail',
      resource: 'mail',
      accountId: 'gmail-1',
      identityRevision: null,
    },
    from,
    through,
    threads: listed,
    cursor: null,
    scanComplete: true,
    complete: false,
    readMessageIds: listed.map(({ messages }) => messages[0]!.messageId),
    pending: [],
    observedAt: through,
  }
  await new CaptureSourceRecords(store).save('a'.repeat(64), progress)
}
const turns = threads.length / 16
/**
 * Counts UTF-8 bytes in millions. The text of thread 0 is 8 characters repeated 500 times, so
 * 4,000 bytes, and that of thread 1999 is 5,500 bytes.
 */
const megabytesOf = (texts: Iterable<string>) =>
  [...texts].reduce((sum, text) => sum + Buffer.byteLength(text), 0) / 1_000_000
const texts = threads.flatMap(({ messages }) => messages.map(({ text }) => text))
const left = 'What is left of 2,000 threads read in turns, against their texts'
report(left, megabytesOf(saved.values()), megabytesOf(texts), 4, 'MB')
console.log(`Each turn saves in ${((performance.now() - began) / turns).toFixed(0)} ms`)
console.log(`All turns write ${(written / 1_000_000).toFixed(0)} MB`)
