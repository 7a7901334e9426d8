import { type ComponentType, useEffect, useState } from 'react'
import { LoadingPanel } from './LoadingPanel.tsx'

/** An update has replaced the files of the page that still runs: only a new page can go on. */
export class LostCodeError extends Error {}

/**
 * A component whose code is only fetched when it is first drawn, so that the start does without it.
 * Its `load` fetches it before.
 * @param waiting Says meanwhile what is coming; without it, its place stays empty.
 */
export function loadLate<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting?: string,
) {
  const code: Code<Props> = {
    async load() {
      code.loaded ??= await load()
      return code.loaded
    },
  }
  const draw = (props: Props) => <Late code={code} waiting={waiting} content={props} />
  return Object.assign(draw, { load: code.load })
}

interface Code<Props> {
  loaded?: ComponentType<Props>
  load(): Promise<ComponentType<Props>>
}

interface LateProps<Props> {
  code: Code<Props>
  waiting: string | undefined
  content: Props
}

/** React's own `lazy` would leave the place empty for 300 ms, however soon the code is there. */
function Late<Props extends object>({ code, waiting, content }: LateProps<Props>) {
  const [Content, setContent] = useState(() => code.loaded)
  const [cause, setCause] = useState<unknown>()
  useEffect(() => {
    if (!Content) code.load().then((loaded) => setContent(() => loaded), setCause)
  }, [Content, code])
  if (cause) throw new LostCodeError('This part of the window could not be loaded.', { cause })
  if (Content) return <Content {...content} />
  return waiting && <LoadingPanel>{waiting}</LoadingPanel>
}
