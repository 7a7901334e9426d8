import type { Desktop } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { describeStorageFailure } from '../../shared/errors/storageErrors.ts'
import { applicationName } from './applicationName.ts'

/** Takes the one place that this user data folder has for a running application, and starts. */
export async function startApplication(desktop: Desktop) {
  const { application } = desktop
  application.setName(applicationName(application.isPackaged))
  try {
    if (!(await application.claimInstance())) return application.exit()

    // The browser needs the longest, so it starts before the services' code is loaded, unless it runs.
    application.whenReady().catch(() => {})
    const { startServices } = await import('./startServices.ts')
    await startServices(desktop)
  } catch (error) {
    await tellStartFailure(desktop, error)
    process.exitCode = 1
    application.quit()
  }
}

/** In a dialog too, for who started Tavrin from a menu sees no terminal. */
async function tellStartFailure({ application, dialogs }: Desktop, error: unknown) {
  const title = 'Tavrin could not start'
  const explanation = error instanceof ProductError ? error.message : describeStorageFailure(error)
  // Such a sentence says what to do; anything else needs its stack.
  console.error(`${title}:`, explanation ?? error)
  if (application.arguments.includes('--headless')) return
  try {
    await application.whenReady()
    await dialogs.error(title, explanation ?? String(error))
  } catch {
    // A browser that does not start may be the very reason.
  }
}
