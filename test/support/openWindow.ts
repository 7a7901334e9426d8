import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { currentPrivacyVersion, currentTermsVersion } from '../../src/shared/records/legal.ts'
import { findProcesses } from './findProcesses.ts'
import { identity } from './makeHome.ts'
import { startWindow, type WindowOptions } from './startWindow.ts'

/** The application's window for one test, with which all its processes end. */
export async function openWindow(home: string, options?: WindowOptions) {
  const userData = join(home, 'data')
  onTestFinished(async () => {
    spawnSync('kill', ['-KILL', ...findProcesses(userData).map(String)])
    await vi.waitFor(() => expect(findProcesses(userData)).toEqual([]))
  })
  const window = await startWindow(home, options)
  await window.page.setViewportSize({ width: 1440, height: 900 })
  return window
}

/** The window of a user who has agreed to the terms and has a new workspace. */
export async function openWorkspaceWindow(home: string, options?: WindowOptions) {
  const window = await openWindow(home, options)
  const path = join(home, 'Harbor')
  await window.invoke('legal.accept', {
    termsVersion: currentTermsVersion,
    privacyVersion: currentPrivacyVersion,
  })
  await window.invoke('workspace.create', { path, personalization: identity })
  // Else the set-up would come first.
  await window.invoke('setup.dismiss', {})
  await window.invoke('setup.reminder.dismiss', {})
  await window.reload()
  await window.page.getByRole('link', { name: 'Memory' }).waitFor()
  return { ...window, path }
}
