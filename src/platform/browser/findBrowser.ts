import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Names the browser to use where several, or none that is known, are installed. */
export const browserVariable = 'TAVRIN_BROWSER'

const linuxCommands = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
  'chromium-browser',
]
const macPrograms = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser']
const windowsPrograms = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
]

/** The program file of a browser that can show the window, or null when none is installed. */
export function findBrowser(environment = process.env, platform = process.platform) {
  return environment[browserVariable] || (usualPlaces(environment, platform).find(canRun) ?? null)
}

function usualPlaces(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform) {
  if (platform === 'win32') {
    const { PROGRAMFILES, LOCALAPPDATA } = environment
    const folders = [PROGRAMFILES, environment['PROGRAMFILES(X86)'], LOCALAPPDATA]
    return windowsPrograms.flatMap((program) =>
      folders.filter((folder) => folder !== undefined).map((folder) => join(folder, program)),
    )
  }
  // A snap may not write to the user data folder of another program, so it comes last.
  const path = (environment.PATH ?? '')
    .split(delimiter)
    .filter((folder) => folder !== '' && !folder.startsWith('/snap/'))
  const onPath = linuxCommands.flatMap((name) => path.map((folder) => join(folder, name)))
  if (platform !== 'darwin') return [...onPath, '/opt/google/chrome/chrome', '/snap/bin/chromium']
  const applications = ['/Applications', join(environment.HOME ?? '', 'Applications')]
  const installed = macPrograms.flatMap((name) =>
    applications.map((folder) => join(folder, `${name}.app`, 'Contents/MacOS', name)),
  )
  return [...installed, ...onPath]
}

function canRun(file: string) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
