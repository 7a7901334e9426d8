/*
 * Tests the way from mail to judgment in parts: how evidence and context are cut to their budgets,
 * how single items of an answer are read, how often forgotten threads are asked for again, and
 * which memories are selected for a set of keywords. The reasoner, the memory and the tasks are
 * small fakes inside the tests. The last test is one long sequence in which every step builds on
 * the documents that the steps before it have changed.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeMailMessage, makeMailThread } from '../../../../test/support/mailThreads.ts'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import { RetryAllowance } from '../../../runtime/stages/RetryAllowance.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import { joinContextBlocks } from './contextBlocks.ts'
import { EmailContextSelector } from './EmailContextSelector.ts'
import { judgeThreads } from './judgeThreads.ts'
import { mailPromptBudget, trimEvidenceMiddle } from './promptBudget.ts'
import { readJudgments } from './readJudgments.ts'
import { threadEvidence } from './threadEvidence.ts'

test('a thread takes no more than its share of a prompt, and says what is missing', () => {
  expect(trimEvidenceMiddle('0123456789', 4)).toBe('01\n[Evidence excerpt: middle omitted]\n89')
  // Two-byte letters show that bytes count and not characters: eight texts cut to 1500 characters
  // already take about 24,000 bytes before any JSON field, so the limit has to be halved once
  // more.
  const messages = Array.from({ length: 20 }, (_, index) =>
    makeMailMessage(`m${index + 10}`, { text: `${index} ${'ä'.repeat(50_000)}` }),
  )
  const evidence = threadEvidence(makeMailThread('t', messages))
  expect(evidence).toMatchObject({ omittedMessages: 12, evidenceTruncated: true })
  // The first message and the last seven stay, which leaves out 12 of 20.
  expect(evidence.messages.map(({ messageId }) => messageId)).toEqual([
    'm10',
    'm23',
    'm24',
    'm25',
    'm26',
    'm27',
    'm28',
    'm29',
  ])
  expect(Buffer.byteLength(JSON.stringify(evidence))).toBeLessThan(mailPromptBudget.threadBytes)
  // The second A is a duplicate and goes. After the first, 24,445 bytes remain, and the long text
  // is tried with limits of 24,445, 12,222 and 6,111 characters until it fits, so B still has
  // room.
  const context = joinContextBlocks([{ blocks: ['A', 'ß'.repeat(40_000), 'B'] }, { blocks: ['A'] }])
  expect(Buffer.byteLength(context)).toBeLessThan(mailPromptBudget.contextBytes)
  expect(context).toMatch(/^A\n\nß.*\[Some context was excerpted or omitted to fit/s)
})

// The rank is rounded and kept from 0 to 10,000, and a missing one becomes the place, here 7. In
// the last case two fields are wrong, and the disposition is the one reported.
test.each([
  { item: { rank: 2.5 }, found: { rank: 3 } },
  { item: { rank: -2 }, found: { rank: 0 } },
  { item: { rank: 20_000 }, found: { rank: 10_000 } },
  { item: { rank: undefined }, found: { rank: 7 } },
  { item: { rank: 'first' }, found: 'invalid-rank' },
  { item: { reason: '  ' }, found: 'invalid-reason' },
  { item: { disposition: 'urgent', reason: '' }, found: 'invalid-disposition' },
])('of an answer with $item, $found counts', ({ item, found }) => {
  const answer = {
    threadId: 't',
    disposition: 'worth-knowing',
    reason: 'Because.',
    rank: 1,
    ...item,
  }
  // The unknown ID and the bare number must be passed over without harm to the item beside them.
  const { results, failures } = readJudgments({ items: [answer, { threadId: 'x' }, 1] }, (id) =>
    id === 't' ? 7 : undefined,
  )
  if (typeof found === 'string') expect(failures.get('t')!.issue).toBe(found)
  else expect(results.get('t')).toMatchObject(found)
})

// Each entry of `answers` is one try: the indexes of the threads that the model judges, or the
// code of the error that it throws. `tries` has the number of threads asked about each time.
test.each([
  {
    name: 'one that was forgotten is asked for twice more',
    answers: [[0, 1], [], []],
    tries: [3, 1, 1],
  },
  { name: 'several that were forgotten once more', answers: [[0], [], []], tries: [3, 2] },
  { name: 'a refusal ends it', answers: ['rate-limited'], tries: [3] },
])('$name', async ({ answers, tries }) => {
  const threads = ['a', 'b', 'c'].map((id) => makeMailThread(id))
  const asked: number[] = []
  const reasoner = {
    async run() {
      // This works because onReviewing adds to `asked` before the reasoner runs: in the first try
      // its length is 1 and the index 0.
      const answer = answers[asked.length - 1]!
      if (typeof answer === 'string') throw new RoutineStageError(answer, 'Too many requests')
      const items = answer.map((index) => {
        const { threadId } = threads[index]!
        return { threadId, disposition: 'worth-knowing', reason: 'Because.' }
      })
      return { text: '', value: { items } }
    },
  }
  const { results, failures } = await judgeThreads(reasoner, {
    threads,
    contexts: new Map(),
    batchLimit: 15,
    runProfile: defaultRunProfile('openai'),
    execution: {
      deadlineAt: Number.MAX_VALUE,
      now: () => new Date(),
      retries: new RetryAllowance(),
    },
    onReviewing: (count) => asked.push(count),
  })
  expect(asked).toEqual(tries)
  // Each thread ends as a result or a failure, also when the first call was refused.
  expect(results.size + failures.size).toBe(3)
})

test('memories are chosen by people and subjects, and what changes all day makes no judgment old', async () => {
  // The call to Ben names him too, but as an obligation it must not be selected as a memory.
  // Nothing in the museum document matches a keyword.
  const documents = [
    { path: 'Now.md', text: 'Today' },
    { path: 'People/Ben.md', text: 'Ben Ortiz builds the hall.' },
    { path: 'Projects/Hall.md', text: 'Preplanned: ODENSE-hall (ben@ortiz-architects.example)' },
    { path: 'Projects/Museum.md', text: 'Another one' },
    { path: 'Tasks/Call.md', text: 'Call Ben Ortiz', frontmatter: { recordRole: 'obligation' } },
  ].map(({ path, text, frontmatter = {} }) => ({
    id: path,
    path,
    title: path,
    frontmatter,
    markdown: text,
    revision: text,
  }))
  const whole = (wanted: { id: string }[]) =>
    documents.filter(({ id }) => wanted.some((each) => each.id === id))
  // Hands out the same objects that `change` alters, so the next preparation sees the new text.
  const memory = {
    list: async () => documents,
    readWhole: async (wanted: { id: string }[]) => whole(wanted),
    async *readByBatch(wanted: { id: string }[]) {
      yield whole(wanted)
    },
  }
  const selector = new EmailContextSelector({
    memory: memory as never,
    tasks: async () => ({ items: [], nextCursor: null }),
  })
  // `plan` and `planned` are only found inside "Preplanned", and `odense` only without regard to
  // case.
  const keywords = ['ben@ortiz-architects.example', 'ben ortiz', 'odense', 'plan', 'planned']
  const choose = async () => selector.select(keywords, await selector.prepare())
  const first = await choose()
  expect(first.documentIds).toEqual(['Now.md', 'Projects/Hall.md', 'People/Ben.md'])
  // The revision follows the text, as a changed document must be recognizable by it.
  const change = (index: number, text: string) =>
    Object.assign(documents[index]!, { markdown: text, revision: text })
  change(0, 'Tomorrow')
  change(3, 'Still another one')
  // Neither the daily note nor a document that isn't selected may alter the revision.
  expect((await choose()).revision).toBe(first.revision)
  change(1, 'Ben Ortiz is ill.')
  const second = await choose()
  expect(second.revision).not.toBe(first.revision)
  const [context] = await selector.contextOf([second])
  // The daily note comes with its new text, although the revision didn't count that change.
  expect(context!.blocks).toEqual([
    'Now.md\nTomorrow',
    expect.stringContaining('ODENSE'),
    'People/Ben.md\nBen Ortiz is ill.',
    'Permitted obligations: {"items":[],"nextCursor":null}',
  ])

  // Nor does it when it takes the place of another memory.
  for (let plan = 0; plan < 12; plan++) {
    // Twelve more documents that name Ben are enough to push the daily note out of the selection.
    const [id, text] = [`Strategy/${plan}.md`, `Ben Ortiz ${plan}`]
    const document = { id, path: id, title: id, frontmatter: {}, markdown: text, revision: text }
    documents.push(document)
  }
  const third = await choose()
  expect(third.documentIds).not.toContain('Now.md')
  // Now the note matches keywords itself and is selected again.
  change(0, 'Ben Ortiz comes to Odense.')
  const fourth = await choose()
  expect(fourth.documentIds).toContain('Now.md')
  expect(fourth.revision).toBe(third.revision)

  // Whoever is still choosing goes on with what was prepared.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Registered before any expectation can fail, so that later tests get the real timers back.
  onTestFinished(() => void vi.useRealTimers())
  const prepared = await selector.prepare()
  vi.advanceTimersByTime(10 * 60_000)
  // Ten minutes later the old preparation still gives the same selection, while a new one has a
  // different index of matches.
  expect(selector.select(keywords, prepared)).toEqual(fourth)
  const anew = await selector.prepare()
  expect(anew.matches).not.toBe(prepared.matches)
  expect(selector.select(keywords, anew)).toEqual(fourth)
})
