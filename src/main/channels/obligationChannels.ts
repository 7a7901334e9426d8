import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { noWorkspace, registerWaiting } from './waiting.ts'

export function registerObligationChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  registerWaiting(register, shell, {
    'obligations.today': noWorkspace,
    'obligations.week': noWorkspace,
    'obligations.ledger': noWorkspace,
    'obligations.review.today': noWorkspace,
    'obligations.review.all': noWorkspace,
    'obligations.review.today.resolve': noWorkspace,
    'obligations.review.all.resolve': noWorkspace,
    'obligations.review.today.editAccept': noWorkspace,
    'obligations.review.all.editAccept': noWorkspace,
    'obligations.evidence.today': noWorkspace,
    'obligations.evidence.full': noWorkspace,
    'obligations.create': noWorkspace,
    'obligations.update': noWorkspace,
    'obligations.get': noWorkspace,
    'obligations.complete': noWorkspace,
    'obligations.reopen': noWorkspace,
    'obligations.dismiss': noWorkspace,
    'obligations.preferences.get': noWorkspace,
    'obligations.preferences.update': noWorkspace,
    'obligations.capture.status': noWorkspace,
    'obligations.capture.activity': () => [],
  })
}
