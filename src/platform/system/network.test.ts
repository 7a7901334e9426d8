/*
 * Feeds made-up network devices to `isOnline`, which needs just one address that is neither
 * internal nor link-local. The module mock is hoisted above the imports, so network.ts receives
 * the mocked function too.
 */
import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { network } from './network.ts'

vi.mock('node:os', () => ({ networkInterfaces: vi.fn() }))

test.each([
  { name: 'at home', addresses: ['fe80::1', '192.168.1.2'], isOnline: true },
  { name: 'with IPv6 alone', addresses: ['2001:db8::2'], isOnline: true },
  {
    name: 'where no network gave an address',
    addresses: ['169.254.3.4', 'fe80::1'],
    isOnline: false,
  },
  { name: 'without a connection', addresses: [], isOnline: false },
])('whether the computer is online $name', ({ addresses, isOnline }) => {
  const connection = (address: string, internal = false) => ({ address, internal }) as never
  vi.mocked(networkInterfaces).mockReturnValue({
    lo: [connection('127.0.0.1', true)],
    wlan0: addresses.map((address) => connection(address)),
  })
  expect(network.isOnline()).toBe(isOnline)
})
