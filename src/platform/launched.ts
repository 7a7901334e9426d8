import type { LaunchedBrowser } from './browser/launchBrowser.ts'

/** What a launcher has begun in this process before the application's own code was read. */
export interface Launched {
  /** Somebody has started the application once more; false when it is quitting. */
  onSecondLaunch: () => boolean
  browser?: LaunchedBrowser
}

declare global {
  var launched: Launched | undefined
}
