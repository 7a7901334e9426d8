/*
 * Registers all handlers against a recorder and compares the channel names with those the contract
 * marks as requests.
 */
import { expect, test } from 'vitest'
import { ChannelContract } from '../../shared/contract/ChannelContract.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import { ShellState } from '../ShellState.ts'
import { registerAllChannels } from './registerAllChannels.ts'

test('every request of the window has exactly one handler', () => {
  const handled: string[] = []
  // Bare objects do here as long as registering merely stores handlers and calls no service.
  const services = {
    desktop: { channels: { handle: (channel: string) => handled.push(channel) } },
    shell: new ShellState(),
    maker: {},
    conversations: {},
    runtime: {},
  }
  registerAllChannels(services as unknown as ApplicationServices)

  const requests = Object.entries(ChannelContract)
    .filter(([, entry]) => 'request' in entry)
    .map(([channel]) => channel)
    // The log answers these itself, for it starts before everything else.
    .filter((channel) => !channel.startsWith('diagnostics.'))
  const expected = [...requests, 'conversation.context.register-files']
  // Sorted lists rather than sets: a channel handled twice appears twice and fails the comparison.
  expect(handled.toSorted()).toEqual(expected.toSorted())
})
