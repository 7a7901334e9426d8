import type { Desktop } from '../../platform/Desktop.ts'

/** Takes the one place that this user data folder has for a running application, and starts. */
export async function startApplication(desktop: Desktop) {
  const { application } = desktop
  application.setName(application.isPackaged ? 'Tavrin' : 'Tavrin Development')
  if (!(await application.claimInstance())) return application.exit()

  // The browser needs the longest, so it starts before the services' code is even loaded.
  application.whenReady().catch(() => {})
  const { startServices } = await import('./startServices.ts')
  await startServices(desktop)
}
