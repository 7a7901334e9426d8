import { type ComponentType, lazy, Suspense } from 'react'
import { LoadingPanel } from './LoadingPanel.tsx'

/**
 * A component whose code is only fetched when it is first drawn, so that the start does without it.
 * @param waiting Says meanwhile what is coming; without it, its place stays empty.
 */
export function loadLate<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting?: string,
) {
  const Late = lazy(async () => ({ default: await load() }))
  return (props: Props) => (
    <Suspense fallback={waiting && <LoadingPanel>{waiting}</LoadingPanel>}>
      <Late {...props} />
    </Suspense>
  )
}
