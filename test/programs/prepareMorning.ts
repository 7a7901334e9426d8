import { setTimeout as wait } from 'node:timers/promises'
import type { ChannelHandler, ChannelSender, DesktopChannels } from '../../src/platform/Desktop.ts'
import type { BriefingDay } from '../../src/shared/records/briefing.ts'

const patienceMs = 60_000

/**
 * A trial begins in the middle of a day for which nobody has prepared anything. So that there is
 * something to see, the first page does by itself what a user does by "Run now".
 */
export function prepareMorning(channels: DesktopChannels): DesktopChannels {
  const handlers = new Map<string, ChannelHandler>()
  const ask = (name: string, sender: ChannelSender, request: object) =>
    handlers.get(name)?.(sender, request)
  const prepare = async (sender: ChannelSender) => {
    // The routines begin a while after the window.
    for (const end = Date.now() + patienceMs; Date.now() < end; await wait(1000)) {
      try {
        const localDate = new Date().toLocaleDateString('sv')
        const day = (await ask('briefing.get', sender, { localDate })) as BriefingDay
        if (!day.snapshot) await ask('routines.runNow', sender, { routineId: 'daily-briefing' })
        return
      } catch {
        // Not ready yet, or there is no calendar: a person can still press the button.
      }
    }
  }
  let isBegun = false
  return {
    handle(name, handler) {
      handlers.set(name, handler)
      channels.handle(name, (sender, ...values) => {
        if (!isBegun) void prepare(sender)
        isBegun = true
        return handler(sender, ...values)
      })
    },
  }
}
