/*
 * Exercises the stored key against message buses started for the tests: one that never answers,
 * and one where a key store appears later and is then locked. Each call of `restart` stands for a
 * new start of the application, since an encryption object keeps what its first unlock gave.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { startKeyStore } from '../../../test/support/startKeyStore.ts'
import { startSessionBus } from '../../../test/support/startSessionBus.ts'
import { startSilentBus } from '../../../test/support/startSilentBus.ts'
import { createEncryption } from './encryption.ts'

const agree = async () => true
const refuse = async () => false
const restart = () => createEncryption(() => 'Tavrin')
const refusal = (reason: string) => ({ code: 'runtime-unavailable', detail: { reason } })

test('a desktop that hangs has no key store, and holds nobody up', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', await startSilentBus())
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(restart().unlock(agree)).rejects.toMatchObject(refusal('unavailable'))
})

// One test, because the library keeps to the first message bus that the process has seen.
test('the key outlives the application, and no second one is made in its place', async () => {
  const bus = await startSessionBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => {
    vi.unstubAllEnvs()
    vi.useRealTimers()
  })

  const early = restart()
  await expect(early.unlock(agree)).rejects.toMatchObject(refusal('unavailable'))
  const keyStore = await startKeyStore(bus)
  // The key store is there now, but the earlier refusal is still kept, so it is not asked.
  await expect(early.unlock(agree)).rejects.toMatchObject(refusal('unavailable'))
  vi.advanceTimersByTime(30_000)
  // After 30,000 ms the store is asked again. It is empty, and without leave to create a key that
  // counts as lost.
  await expect(early.unlock(refuse)).rejects.toMatchObject(refusal('lost'))

  const text = '{"title":"Müller ✓"}'
  const encrypted = (await restart().unlock(agree)).encrypt(text)
  expect(encrypted.includes('title')).toBe(false)
  const later = restart()
  // Refusing a new key proves that this one was read from the store.
  const cipher = await later.unlock(refuse)
  expect(cipher.decrypt(encrypted)).toBe(text)
  // Nonce and seal fill the first 28 bytes, so the last byte belongs to the text, and changing one
  // bit breaks the seal.
  encrypted[encrypted.length - 1]! ^= 1
  expect(() => cipher.decrypt(encrypted)).toThrow()

  await keyStore.lock()
  await expect(restart().unlock(agree)).rejects.toMatchObject(refusal('locked'))
  // An object that is already unlocked gives the same cipher without asking the locked store.
  await expect(later.unlock(refuse)).resolves.toBe(cipher)
})
