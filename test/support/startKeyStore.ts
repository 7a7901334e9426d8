import { spawn } from 'node:child_process'
import { Message, sessionBus } from '@jellybrick/dbus-next'
import { expect, onTestFinished, vi } from 'vitest'
import { makeTestFolder } from './makeTestFolder.ts'
import { stop } from './runBundled.ts'

const name = 'org.freedesktop.secrets'

/**
 * A real key store with an open key ring, on a bus of the test's own and with a home of its own, so
 * that it never touches the keys of whoever runs the tests.
 */
export async function startKeyStore(busAddress: string) {
  const home = await makeTestFolder()
  const options = ['--foreground', '--unlock', '--components=secrets']
  const daemon = spawn('gnome-keyring-daemon', options, {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: { HOME: home, XDG_RUNTIME_DIR: home, DBUS_SESSION_BUS_ADDRESS: busAddress },
  })
  onTestFinished(() => stop(daemon))
  daemon.stdin.end('a password')

  const bus = sessionBus({ busAddress })
  onTestFinished(() => bus.disconnect())
  const call = async (destination: string, method: string, signature: string, value: unknown) => {
    const path = `/${destination.replaceAll('.', '/')}`
    const [owner, member] = method.split('/')
    const message = { destination, path, interface: owner, member, signature, body: [value] }
    return (await bus.call(new Message(message)))!.body[0]
  }
  const isThere = () => call('org.freedesktop.DBus', 'org.freedesktop.DBus/NameHasOwner', 's', name)
  await vi.waitFor(async () => expect(await isThere()).toBe(true))
  return {
    /** Locks the key ring; nobody is there to type its password again. */
    lock: () =>
      call(name, 'org.freedesktop.Secret.Service/Lock', 'ao', [
        '/org/freedesktop/secrets/aliases/default',
      ]),
  }
}
