/*
 * Measures the transcript in two places. Here, one builder is given a new event at a time and its
 * rebuild is compared with a single loop over the events. After that, a page in a browser runs
 * named works and returns their times, from which this side takes medians and reports ratios. The
 * page is closed at the end, once all its works are done.
 */
import { TurnBuilder } from '../src/renderer/main_window/conversations/transcript/TurnBuilder.ts'
import type { RunEvent } from '../src/shared/records/runs.ts'
import { makeLongRun } from '../test/support/AnsweredConversations.ts'
import { makeRun } from '../test/support/conversations.ts'
import { showParts } from '../test/support/showParts.ts'
import { medianTimes, middle, report } from './report.ts'

// What a user waits for who talks with the assistant, and how smoothly its answer comes.
const stored = Array.from({ length: 59 }, (_, number) => {
  const runId = `run ${number}`
  return { runId, events: makeLongRun(runId, 'Settled.', 167, number) }
})
const steps = Array.from({ length: 4000 }, (_, step) => ({
  type: 'tool' as const,
  toolCallId: `${step}`,
  toolName: 'mcp__tav__memory_read',
  phase: 'completed',
}))
const running = makeRun('live', [{ type: 'user', text: 'Go on.' }, ...steps])
const others = makeLongRun('other', 'Settled.', 996)
const builder = new TurnBuilder()
let runEvents: RunEvent[] = [...others, ...running]
/**
 * Reads `runEvents` when it is called, so a pass just has to replace the array before it builds.
 */
const build = () => builder.build(stored, ['live'], { runEvents, streamedMessages: [] })
// This build is not timed. The passes below therefore measure a builder that has already seen the
// stored turns and nearly all of the live events.
build()
const [event, pass] = await medianTimes(
  200,
  () => {
    // Drops the oldest event and appends one, in a new array. The length stays the same, so later
    // passes have no more to do than earlier ones.
    runEvents = [...runEvents.slice(1), { ...running.at(-1)!, sequence: running.length }]
    build()
  },
  () => {
    // One step of each tool call, as the transcript shows them.
    const calls = new Map<string, RunEvent>()
    for (const event of runEvents)
      if (event.runId === 'live' && event.type === 'tool') calls.set(event.toolCallId, event)
    return () => calls.clear()
  },
)
report('One event, with 10,000 stored and 5,000 live ones, against one pass', event, pass, 2)

const page = await showParts('bench/programs/transcript.tsx')
interface Measured {
  measure(work: string): Promise<number>
  grow(): number[]
}
/**
 * The function given to `evaluate` runs in the page and cannot see variables of this process, so
 * the name of the work is handed over as an argument.
 */
const measure = (work: string) =>
  page.evaluate((name) => (window as unknown as Measured).measure(name), work)
/** The medians of works that the page measures itself. */
async function compare(work: string, floor: string) {
  const times: [number, number][] = []
  // The work and its floor take turns, so that a slow stretch of the machine falls on both and not
  // on one side of the ratio.
  for (let round = 0; round < 9; round++) times.push([await measure(work), await measure(floor)])
  return [middle(times.map(([own]) => own)), middle(times.map(([, plain]) => plain))] as const
}
// The result is dropped. The reported comparisons thus begin on a page that has done both works
// nine times already.
await compare('opening', 'texts')

const growing = await page.evaluate(() => (window as unknown as Measured).grow())
// A frame at 60 a second lasts about 16.7 ms, so twice that is about 33 ms.
report('A few more words of an answer of 200 kB, against a frame', middle(growing), 1000 / 60, 2)
console.log(`The slowest took ${Math.max(...growing).toFixed(0)} ms.`)
report(
  'A whole answer of 200 kB, against the reader with 10 kB',
  ...(await compare('longAnswer', 'shortText')),
  2,
)
report(
  'Opening 20 turns of 3 kB, against the reader with their texts',
  ...(await compare('opening', 'texts')),
  1.5,
)
report('The same with 10,000 steps, against few', ...(await compare('steps', 'opening')), 1.1)
await page.context().browser()!.close()
