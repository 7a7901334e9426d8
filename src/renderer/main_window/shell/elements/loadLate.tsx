import { type ComponentType, lazy, Suspense } from 'react'
import { LoadingPanel } from './LoadingPanel.tsx'

/** An update has replaced the files of the page that still runs: only a new page can go on. */
export class LostCodeError extends Error {}

/**
 * A component whose code is only fetched when it is first drawn, so that the start does without it.
 * @param waiting Says meanwhile what is coming; without it, its place stays empty.
 */
export function loadLate<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting?: string,
) {
  const Late = lazy(async () => {
    try {
      return { default: await load() }
    } catch (cause) {
      throw new LostCodeError('This part of the window could not be loaded.', { cause })
    }
  })
  return (props: Props) => (
    <Suspense fallback={waiting && <LoadingPanel>{waiting}</LoadingPanel>}>
      <Late {...props} />
    </Suspense>
  )
}
