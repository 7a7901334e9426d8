/*
 * Shows two hooks of the main window at work, with buttons that start their requests and a line of
 * text with their state. No request is really carried out: each waits in one shared queue until
 * the test answers or fails the oldest through `window.outside`.
 */
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { useAppStore } from '../../src/renderer/main_window/shell/state/AppStore.ts'
import { useAction } from '../../src/renderer/main_window/shell/state/useAction.ts'
import { useRefreshed } from '../../src/renderer/main_window/shell/state/useRefreshed.ts'

/**
 * First in, first out across both hooks: a reading that was asked for before a saving must be
 * settled before it.
 */
const waiting: { resolve: (answer: string) => void; reject: (error: Error) => void }[] = []
const ask = () => new Promise<string>((resolve, reject) => waiting.push({ resolve, reject }))

/** What the test does from outside. */
const outside = {
  countWaiting: () => waiting.length,
  /** Settles the request that has waited longest. */
  answer: (text: string) => waiting.shift()!.resolve(text),
  // With nothing waiting, `shift` gives undefined and this throws, as does `answer`;
  // `countWaiting` tells when a request is there.
  fail: (message: string) => waiting.shift()!.reject(new Error(message)),
  openWorkspace: (workspaceId: string) =>
    useAppStore.setState({ manifest: { workspaceId } as never }),
}
export type Outside = typeof outside
Object.assign(window, { outside, tav: { onRoutineStateChanged: () => () => {} } })

function Screen() {
  const { run, running, failure } = useAction()
  const reading = useRefreshed('reading', ask)
  return (
    <section>
      <button type="button" onClick={() => run('saving', ask)}>
        Save
      </button>
      <button type="button" onClick={() => run('opening', ask)}>
        Open
      </button>
      <button type="button" onClick={reading.refresh}>
        Refresh
      </button>
      <button type="button" onClick={() => reading.take('taken')}>
        Take
      </button>
      <p>{`${running} ${failure}, ${reading.value} ${reading.failure}`}</p>
    </section>
  )
}

/**
 * Leaving unmounts `Screen` but keeps its requests in `waiting`, so they can be settled after it
 * has gone. The banner is read out here and stays visible meanwhile.
 */
function Window() {
  const [isShown, setShown] = useState(true)
  const banner = useAppStore(({ error }) => error)
  return (
    <>
      <button type="button" onClick={() => setShown(!isShown)}>
        Leave or return
      </button>
      <output>{banner}</output>
      {isShown && <Screen />}
    </>
  )
}

// Set before rendering, so that the hooks find a workspace on their first run.
outside.openWorkspace('first')
createRoot(document.getElementById('root')!).render(<Window />)
