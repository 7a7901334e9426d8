import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findBrowser } from '../../platform/browser/findBrowser.ts'
import { launchBrowser } from '../../platform/browser/launchBrowser.ts'
import type { Launched } from '../../platform/launched.ts'
import { claimFolder } from '../../platform/system/claimFolder.ts'
import { readPackage } from '../../platform/system/readPackage.ts'
import { userDataFolder } from '../../platform/system/systemFolders.ts'
import { applicationName } from './applicationName.ts'

// A program of its own, small enough to run at once: it takes the user data folder for this process and
// starts the browser, which needs longer than all else. The main process's program then takes both over.

const commandLine = process.argv.slice(2)
const { isPackaged } = readPackage(fileURLToPath(import.meta.url))
const folder = userDataFolder(commandLine, applicationName(isPackaged))
const launched: Launched = { onSecondLaunch: () => true }
if (!(await claimFolder(folder, () => launched.onSecondLaunch()))) process.exit()
// Before anything else can fail: the main process's program would take the folder for somebody else's.
globalThis.launched = launched

const executable = findBrowser()
if (executable) {
  launched.browser = launchBrowser({
    executable,
    environment: process.env,
    profileFolder: join(folder, 'browser'),
    headless: commandLine.includes('--headless'),
  })
}
