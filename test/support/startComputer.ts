import type { StandInAgents } from '../agents/StandInAgents.ts'
import { makeHome } from './makeHome.ts'
import { openWindow } from './openWindow.ts'
import { startClock } from './startClock.ts'
import { startKeyStore } from './startKeyStore.ts'
import { startSessionBus } from './startSessionBus.ts'

/** A new computer with the application, a key store and a clock to move, until the test ends. */
export async function startComputer(agents: StandInAgents, time: Date, timezone: string) {
  const home = await makeHome()
  const clock = await startClock(home, time, timezone)
  const bus = await startSessionBus()
  await startKeyStore(bus)
  const { claude, codex, environment } = agents
  const window = await openWindow(home, {
    bus,
    agents: { claude, codex, environment: { ...environment, ...clock.environment } },
  })
  const { page } = window
  await clock.show(page)
  const browser = await page.context().newCDPSession(page)
  return {
    ...window,
    home,
    clock,
    /** Whether somebody sits at it. */
    setInUse: (isUserActive: boolean) =>
      browser.send('Emulation.setIdleOverride', { isUserActive, isScreenUnlocked: isUserActive }),
  }
}
