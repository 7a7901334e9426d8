/*
 * Gives a development build the installed application's settings when its own name no existing
 * workspace folder after a finished set-up. The result tells whether they were skipped, retained,
 * unavailable or copied.
 */
import { stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { AppSettings } from '../settings/appSettings.ts'
import { SettingsStore } from '../settings/SettingsStore.ts'

interface Options {
  isPackaged: boolean
  appDataPath: string
  developmentUserDataPath: string
}

/** Lets a development build start with the workspace of the installed application. */
export async function migrateDevelopmentSettings(options: Options) {
  if (options.isPackaged) return 'skipped'
  const development = settingsIn(options.developmentUserDataPath)
  // A missing file reads as defaults, which are not usable, so copying goes on. A damaged
  // development file rejects here and is not replaced.
  if (await isUsable(await development.read())) return 'retained'
  const installedFolder = join(options.appDataPath, 'Tavrin')
  if (resolve(installedFolder) === resolve(options.developmentUserDataPath)) return 'skipped'
  // Damaged, they are a matter of the installed application.
  const installed = await settingsIn(installedFolder)
    .read()
    .catch(() => null)
  if (!installed || !(await isUsable(installed))) return 'unavailable'
  // The patch is a complete settings object, so every development field is replaced, not just the
  // workspace.
  await development.update(installed)
  return 'copied'
}

function settingsIn(folder: string) {
  return new SettingsStore(join(folder, 'settings.json'))
}

async function isUsable({ onboardingComplete, activeWorkspacePath }: AppSettings) {
  if (!onboardingComplete || activeWorkspacePath === null) return false
  return stat(activeWorkspacePath).then(
    (found) => found.isDirectory(),
    () => false,
  )
}
