/** Only the tray can pause them for now, so only there can the user let them go on. */
export const routinesPausedText =
  'Routines are paused. To let them go on, choose “Resume routines” in the menu of Tavrin’s tray icon.'
