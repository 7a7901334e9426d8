/*
 * Starts the controller with stubbed controls and checks what initialize leaves behind. The
 * preference and the login item are on in both cases, so launchedAtLogin alone decides whether the
 * tray is asked for and the window stays hidden.
 */
import { expect, test } from 'vitest'
import { type ResidentControls, ResidentModeController } from './ResidentModeController.ts'

test.each([
  { start: 'by the user', launchedAtLogin: false, asked: 0, hidden: false },
  { start: 'at login', launchedAtLogin: true, asked: 1, hidden: true },
])('a start $start asks for the tray $asked times before the window', async (wanted) => {
  const { launchedAtLogin } = wanted
  let asked = 0
  const controls: ResidentControls = {
    loginState: async () => ({
      supported: true,
      enabled: true,
      requiresApproval: false,
      launchedAtLogin,
    }),
    // At login, initialize refreshes once and so asks once; otherwise it ends before the refresh
    // and the count stays 0.
    async residentControls() {
      asked += 1
      // With false the window would show even at login, because launchHidden also needs a tray
      // that is there.
      return true
    },
    configureLoginItem: async () => {},
    openLoginSettings: async () => {},
    openMainWindow: async () => {},
    quit() {},
    dispose() {},
  }
  const resident = new ResidentModeController({
    settings: {
      backgroundConfiguration: async () => ({ startAtLogin: true, routinesPaused: true }),
      saveBackgroundConfiguration: async () => {},
    },
    controls,
    routines: { pauseRoutines: async () => {}, stop: async () => {} },
    onChange() {},
  })
  await resident.initialize()
  expect({ asked, hidden: resident.launchHidden }).toEqual({
    asked: wanted.asked,
    hidden: wanted.hidden,
  })
  // The routines of the workspace that opens meanwhile have to know.
  expect(resident.routinesPaused).toBe(true)
})
