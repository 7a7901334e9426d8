import { CoalescedReader } from '../../../../shared/CoalescedReader.ts'
import type {
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../../../shared/contract/ChannelContract.ts'
import { invoke } from './requests.ts'

const reader = new CoalescedReader(12_000)

/** Counted from the first shared read on; undefined before it. */
let openedWorkspaces: number | undefined

/** Several parts of the window ask for the same at the same moment; one request answers them all. */
export function readShared<C extends RequestChannel>(
  channel: C,
  request: RequestInput<C>,
): Promise<ResponseOf<C>> {
  if (openedWorkspaces === undefined) {
    openedWorkspaces = 0
    window.tav.onWorkspaceEvent(({ type }) => {
      if (type === 'opened') openedWorkspaces!++
    })
  }
  // A read that began before another workspace was opened must not answer for the new one.
  const key = JSON.stringify([openedWorkspaces, channel, request])
  return reader.read(key, () => invoke(channel, request))
}
