import type { ActivityState } from '../Desktop.ts'

/** What the browser tells about the user of the computer, in whatever program. */
interface Detector {
  readonly userState: 'active' | 'idle' | null
  readonly screenState: 'locked' | 'unlocked' | null
  start(options: { threshold: number }): Promise<void>
}

declare const IdleDetector: new () => Detector

/** Begins to watch when it is first asked, and from then on knows the answer at once. */
export function followActivity() {
  const detectors = new Map<number, Promise<Detector>>()
  return async (idleSeconds: number): Promise<ActivityState> => {
    const started = detectors.get(idleSeconds) ?? startDetector(idleSeconds)
    detectors.set(idleSeconds, started)
    // The right to watch may come later than the page.
    started.catch(() => detectors.delete(idleSeconds))
    const { screenState, userState } = await started
    return screenState === 'locked' ? 'locked' : (userState ?? 'active')
  }
}

async function startDetector(idleSeconds: number) {
  const detector = new IdleDetector()
  await detector.start({ threshold: idleSeconds * 1000 })
  return detector
}
