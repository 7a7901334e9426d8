import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel, SendToWindow } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  sendToWindow: SendToWindow
}

export function registerPolicyChannels(register: RegisterChannel, { shell, sendToWindow }: Needs) {
  const authority = () => shell.workspace.require('policy').authority

  register('policy.get', () => authority().readPolicy())
  register('policy.update', async (change) => {
    const policy = await authority().updatePolicy(change)
    announceAccessChange(sendToWindow)
    // A pause may have ended.
    shell.workspace.opening?.services.routines?.scheduler.requestPass()
    return policy
  })
}

/** Meetings and mail show what may be read of them. */
export function announceAccessChange(sendToWindow: SendToWindow) {
  sendToWindow('calendar.changed', {})
  sendToWindow('email.triage.changed', {})
}
