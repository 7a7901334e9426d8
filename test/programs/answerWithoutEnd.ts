import { openConversationStores } from '../../src/conversations/store/openConversationStores.ts'
import { makeCipher } from '../../src/platform/system/encryption.ts'
import { makeConversationRecord, makeRun } from '../support/conversations.ts'

// A child process for the test of crashes: answers in one conversation until it is killed, puts the
// whole conversation in its own place now and then, and tells the number of each stored answer.
const [userData, key = '', first] = process.argv.slice(2)
const cipher = makeCipher(Buffer.from(key, 'hex'))
const { store } = openConversationStores(
  { unlock: async () => cipher },
  (name) => `${userData}/${name}`,
)
if (!(await store.describe('home', 'talk'))) await store.create(makeConversationRecord())

for (let number = Number(first); ; number++) {
  const fragment = { type: 'assistant', text: 'A piece. ', partial: true } as const
  const events = makeRun(`run-${number}`, [
    { type: 'user', text: `Question ${number}` },
    ...Array(20).fill(fragment),
    { type: 'assistant', text: `Answer ${number}`, partial: false },
    { type: 'completed', sessionId: null },
  ])
  for (const event of events) await store.appendRunEvent('home', 'talk', event)
  if (number % 3 === 0) await store.replace((await store.load('home', 'talk'))!)
  process.send!(number)
}
