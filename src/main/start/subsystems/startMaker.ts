/*
 * Creates the maker's service from the settings in its own folder, and lets it work once a minute
 * and on each resume until the application ends.
 */
import type { Foundations } from '../../ApplicationServices.ts'
import { MakerService } from '../../maker/MakerService.ts'
import { readMakerSettings } from '../../maker/readMakerSettings.ts'

/** The online service of Tavrin's maker: news, feedback and, if wanted, reports of use. */
export async function startMaker({ desktop, shutDown, userData, sendToWindow }: Foundations) {
  const folder = userData('product-account')
  const maker = new MakerService({
    folder,
    settings: await readMakerSettings(folder),
    application: desktop.application,
    send: sendToWindow,
  })
  // With unref the timer does not keep the process alive by itself.
  const everyMinute = setInterval(() => maker.runServiceTick(), 60_000).unref()
  shutDown.onEnd(() => clearInterval(everyMinute))
  shutDown.onEnd(desktop.activity.onResume(() => maker.resumeServiceWork()))
  return maker
}
