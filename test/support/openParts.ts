import { onTestFinished } from 'vitest'
import { showParts } from './showParts.ts'

/** Parts of the window for one test, without the application. */
export async function openParts(program: string) {
  const page = await showParts(program)
  onTestFinished(() => page.context().browser()!.close())
  return page
}
