/*
 * Compares opening the Work view until its routines are painted with the least that this takes:
 * the same kind of requests and a plain list of titles. The workspace is set active before the
 * window starts, and the page is reloaded once the terms are accepted. Both functions are sent to
 * the page and time themselves there, taking turns over 15 rounds.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { currentPrivacyVersion, currentTermsVersion } from '../src/shared/records/legal.ts'
import { startWindow } from '../test/support/startWindow.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { middle, report } from './report.ts'

// What the user waits for who wants to see the routines.
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
const workspace = join(folder, 'Work')
await makeWorkspace(workspace, 1000)
await new SettingsStore(join(folder, 'data/settings.json')).setActiveWorkspace(workspace, true)
const { page, invoke, reload, quit } = await startWindow(folder)
await invoke('legal.accept', {
  termsVersion: currentTermsVersion,
  privacyVersion: currentPrivacyVersion,
})
await reload()
await page.getByRole('link', { name: 'Work' }).waitFor()
await wait(10_000)

const opened: number[] = []
const listed: number[] = []
for (let index = 0; index < 15; index++) {
  // Each round starts from another view. A switch left from the last round would otherwise end the
  // wait in `openWork` at once.
  await page.getByRole('link', { name: 'Activity' }).click()
  await wait(300)
  // The page receives the source of the function, not its surroundings. `openWork` and
  // `listRoutines` may thus use just their own variables and the globals of the page, which is why
  // each defines `nextFrame` itself.
  opened.push(await page.evaluate(openWork))
  await wait(300)
  listed.push(await page.evaluate(listRoutines))
}
report(
  'Opening Work until its routines are painted, against asking for them and painting their names',
  middle(opened),
  middle(listed),
  1.5,
)
await quit()

async function openWork() {
  const link = [...document.querySelectorAll<HTMLElement>('[role=link]')].find(
    ({ title }) => title === 'Work',
  )!
  const start = performance.now()
  link.click()
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
  // Looks once per frame until the first switch is in the document. The further frame after the
  // loop lets it be painted before the time is taken.
  while (!document.querySelector('[role=switch]')) await nextFrame()
  await nextFrame()
  return performance.now() - start
}

async function listRoutines() {
  const start = performance.now()
  // The answer is not used, but its time counts. The two requests run one after the other, so the
  // floor holds the sum of both.
  await window.tav.invoke('routines.storage.status', {})
  const { definitions } = await window.tav.invoke('routines.overview', {})
  const list = document.createElement('pre')
  list.textContent = definitions.map(({ title }) => title).join('\n')
  document.body.append(list)
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
  // The first one comes before the names are painted.
  await nextFrame()
  await nextFrame()
  const duration = performance.now() - start
  // Removed after the duration is taken, so that the removal is not counted and the lists do not
  // pile up over the rounds.
  list.remove()
  return duration
}
