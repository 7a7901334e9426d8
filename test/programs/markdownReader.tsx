import { useState } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { MarkdownView } from '../../src/renderer/main_window/shell/reader/MarkdownView.tsx'

let setText: (text: string) => void

function Reader() {
  const [text, set] = useState('')
  setText = set
  return (
    <div style={{ height: '100vh', overflow: 'auto' }}>
      <MarkdownView markdown={text} onWikilink={() => {}} />
    </div>
  )
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
const areAllDrawn = () =>
  [...document.querySelector('#root > div > div')!.children].every((piece) => piece.firstChild)

const reader = {
  /** Draws a text in place of the last one. Gives the longest time for which the window stood still. */
  async longestHold(text: string) {
    flushSync(() => setText(''))
    await nextFrame()
    await nextFrame()
    let longest = 0
    let last = performance.now()
    const frame = async () => {
      await nextFrame()
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
    }
    flushSync(() => setText(text))
    await frame()
    await frame()
    while (!areAllDrawn()) await frame()
    await frame()
    return longest
  },
  /** Adds to the text in sight, as an answer that is being written. Gives the middle time of a step. */
  async growthTime(text: string, steps: string[]) {
    await reader.longestHold(text)
    const times: number[] = []
    let grown = text
    for (const step of steps) {
      await nextFrame()
      grown += step
      const start = performance.now()
      flushSync(() => setText(grown))
      document.body.getBoundingClientRect()
      times.push(performance.now() - start)
    }
    return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!
  },
}
export type ReaderMeasures = typeof reader

Object.assign(window, { reader })
createRoot(document.querySelector('#root')!).render(<Reader />)
