import type { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { Message, type MessageBus, sessionBus } from '@jellybrick/dbus-next'

const patience = 2000

/**
 * Uses the message bus of the user's desktop, which stays joined until it is left. Null where there
 * is none, or when the use fails.
 */
export async function joinSessionBus<T>(use: (bus: MessageBus) => Promise<T>, longest = patience) {
  const bus = sessionBus()
  // A bus that cannot be reached is told by this event alone: no call would ever be answered.
  const failed = new Promise<never>((_, reject) => {
    ;(bus as EventEmitter).on('error', reject)
    // The application must go on beside a desktop that hangs.
    listenFor(longest).then(() => reject(new Error('The desktop does not answer.')))
  })
  return Promise.race([use(bus), failed]).catch(() => {
    bus.disconnect()
    return null
  })
}

/**
 * Waits for so long, but counts only the time in which this process could also hear: at the start of a
 * slow computer it is too busy for that, and an answer that is there already would count as none.
 */
async function listenFor(milliseconds: number) {
  for (let heard = 0; heard < milliseconds; heard += 100) await wait(100, undefined, { ref: false })
}

/** Calls a service whose interface has the service's own name, and gives its answer. */
export async function callService(
  bus: MessageBus,
  service: string,
  member: string,
  signature: string,
  body: unknown[],
  path = `/${service.replaceAll('.', '/')}`,
) {
  const message = { destination: service, interface: service, path, member, signature, body }
  const reply = await bus.call(new Message(message))
  return reply?.body[0] as unknown
}

/** Hears the signals that fit the rule; each comes as a message of the bus. */
export function listenOnBus(bus: MessageBus, rule: string) {
  const signals = `type='signal',${rule}`
  return callService(bus, 'org.freedesktop.DBus', 'AddMatch', 's', [signals])
}

/** Whether there is a message bus that takes connections but says nothing: the desktop hangs. */
export async function isBusSilent() {
  const bus = sessionBus() as MessageBus & EventEmitter
  const answered = new Promise<false>((resolve) => {
    for (const event of ['connect', 'error']) bus.on(event, () => resolve(false))
  })
  const isSilent = await Promise.race([answered, listenFor(patience).then(() => true)])
  bus.disconnect()
  return isSilent
}

/** Whether a service answers at all. The question starts it, which may take a while after a login. */
export async function isAwake(service: string) {
  if (await isBusSilent()) return false
  const ping = { interface: 'org.freedesktop.DBus.Peer', member: 'Ping' }
  const path = `/${service.replaceAll('.', '/')}`
  const answer = await joinSessionBus(async (bus) => {
    await bus.call(new Message({ destination: service, path, ...ping }))
    bus.disconnect()
    return true
  }, 10_000)
  return answer ?? false
}
