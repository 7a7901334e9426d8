/*
 * Draws conversations in a page of their own and puts two functions on window for whoever drives
 * it: measure draws one of the named works from nothing, and grow times the updates of a growing
 * answer. Both answer in milliseconds and clear the page afterwards, so one measurement leaves
 * nothing drawn for the next.
 */
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { buildConversationTurn } from '../../src/renderer/main_window/conversations/transcript/buildConversationTurn.ts'
import { ConversationTurn } from '../../src/renderer/main_window/conversations/transcript/ConversationTurn.tsx'
import { MarkdownView } from '../../src/renderer/main_window/shell/reader/MarkdownView.tsx'
import { makeRun } from '../../test/support/conversations.ts'

// The transcript without the application, which answers nothing here.
const never = () => new Promise(() => {})
// Any name can be asked of tav: invoke answers a promise that never settles, and every other
// function answers one that does nothing, as a subscription answers its end.
Object.assign(window, {
  tav: new Proxy({}, { get: (_, name) => (name === 'invoke' ? never : () => () => {}) }),
})

const section = `## The quay

The lease of the **quay** ends in autumn, and [Tomas](https://example.com) asks for six months.

- The cranes stay where they are.
- The depot moves in \`March\`.

| What | Owner | Due |
| --- | --- | --- |
| Answer | you | Thursday |

`
/**
 * Cuts to the exact length, so the text may end in the middle of a table or a link.
 */
const textOf = (length: number) =>
  section.repeat(Math.ceil(length / section.length)).slice(0, length)

const container = document.getElementById('root')!
let root = createRoot(container)

/** How long it takes until the browser could paint. */
function draw(content: ReactNode) {
  // flushSync has React finish within the call, and reading offsetHeight forces the layout, so
  // both count.
  const start = performance.now()
  flushSync(() => root.render(content))
  void container.offsetHeight
  return performance.now() - start
}

/**
 * A root cannot render again once unmounted, hence the new one.
 */
function clear() {
  root.unmount()
  root = createRoot(container)
}

const makeTurn = (number: number, text: string, steps = 5) =>
  buildConversationTurn(
    makeRun(`run ${number}`, [
      { type: 'user', text: `What about ${number}?` },
      ...Array.from({ length: steps }, (_, step) => ({
        type: 'tool' as const,
        toolCallId: `${step}`,
        toolName: 'mcp__tav__memory_read',
        phase: 'completed',
      })),
      { type: 'assistant', text, partial: false },
      { type: 'completed', sessionId: null },
    ]),
    0,
  )

const nothing = () => {}
const show = (turns: ReturnType<typeof makeTurn>[]) =>
  turns.map((turn) => (
    <ConversationTurn
      key={turn.runId}
      turn={turn}
      match={undefined}
      assistantName="Tavrin"
      onPreview={nothing}
      onOpenLibraryItem={nothing}
    />
  ))
const turnsOf = (count: number, text: string, steps?: number) =>
  Array.from({ length: count }, (_, number) => makeTurn(number, text, steps))

/**
 * Turns and elements are built as arguments, before draw starts its clock; only rendering and
 * layout are timed.
 */
const works = {
  opening: () => draw(show(turnsOf(20, textOf(3000)))),
  texts: () =>
    draw(
      turnsOf(20, textOf(3000)).map((turn) => (
        <MarkdownView key={turn.runId} markdown={turn.assistantText} />
      )),
    ),
  longAnswer: () => draw(show([makeTurn(0, textOf(200_000))])),
  shortText: () => draw(<MarkdownView markdown={textOf(10_000)} />),
  steps: () => draw(show(turnsOf(20, textOf(3000), 500))),
}

Object.assign(window, {
  async measure(work: keyof typeof works) {
    const time = works[work]()
    clear()
    return time
  },
  /** An answer that grows by a few words at a time, below a long conversation. */
  grow() {
    // Made once and passed again each time, so that only the last turn is a new object.
    const others = turnsOf(59, textOf(3000))
    let text = textOf(200_000)
    draw(show([...others, makeTurn(59, text)]))
    // Sixty updates of 18 characters each, up to 201,080. The first drawing above is not among the
    // times.
    const times = Array.from({ length: 60 }, () => {
      text += 'and the depot too '
      return draw(show([...others, makeTurn(59, text)]))
    })
    clear()
    return times
  },
})
