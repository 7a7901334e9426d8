import { setTimeout as wait } from 'node:timers/promises'
import type { ActivityState } from '../Desktop.ts'
import type { Windows } from './Windows.ts'

/** A page that hangs never answers. */
const patienceMs = 2_000

/** Only a page can ask the browser whether somebody is at the computer. */
export async function activityState(windows: Windows, idleSeconds: number): Promise<ActivityState> {
  const window = windows.all().find(({ link }) => link.isConnected)
  if (!window) return 'active'
  const state = window.link.perform('activityState', idleSeconds)
  return Promise.race([
    state.catch(() => 'active' as const),
    wait(patienceMs, 'active' as const, { ref: false }),
  ])
}
