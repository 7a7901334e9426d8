import { AiProviders } from '../../shared/records/aiProviders.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel, SendToWindow } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  sendToWindow: SendToWindow
}

export function registerPolicyChannels(register: RegisterChannel, needs: Needs) {
  const authority = () => needs.shell.workspace.require('policy').authority

  register('policy.get', () => authority().readPolicy())
  register('policy.hasForeignRights', () => authority().hasForeignRights())
  register('policy.update', async (change) => {
    const policy = await authority().updatePolicy(change)
    followAccessChange(needs)
    return policy
  })
}

/** The user has changed what may be done, so that routines may be able to go on. */
export function followAccessChange({ shell, sendToWindow }: Needs) {
  announceAccessChange(sendToWindow)
  const scheduler = shell.workspace.opening?.services.routines?.scheduler
  for (const { id } of AiProviders) scheduler?.authorizationChanged({ providerId: id })
}

/** Meetings, mail and LinkedIn show what may be read of them. */
export function announceAccessChange(sendToWindow: SendToWindow) {
  sendToWindow('calendar.changed', {})
  sendToWindow('email.triage.changed', {})
  sendToWindow('linkedin.changed', {})
  sendToWindow('linkedin.content.changed', {})
}
