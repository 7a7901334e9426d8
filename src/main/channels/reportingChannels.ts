/*
 * Hands what the window reports about its use to the maker service as interactive usage events.
 */
import type { MakerService } from '../maker/MakerService.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerReportingChannels(
  register: RegisterChannel,
  { maker }: { maker: Pick<MakerService, 'recordUsageEvent'> },
) {
  register('reporting.interaction', () => {
    // Nothing is awaited, so `accepted` says only that the event was handed over.
    maker.recordUsageEvent({ name: 'interaction', mode: 'interactive' })
    return { accepted: true }
  })
  register('reporting.milestone', ({ name, feature }) => {
    maker.recordUsageEvent({ name, feature, mode: 'interactive' })
    return { accepted: true }
  })
}
