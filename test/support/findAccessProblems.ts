import { readFile } from 'node:fs/promises'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'

/** What keeps somebody from using the page as it stands: a rule, and the first element that breaks it. */
export async function findAccessProblems(page: Page) {
  if (!(await page.evaluate(() => 'axe' in window)))
    await page.evaluate(await readFile('node_modules/axe-core/axe.min.js', 'utf8'))
  const { violations } = await page.evaluate(async () => {
    // Half-way in, a text has hardly any contrast yet. What shows that work goes on never ends, nor
    // does what stands still on a page that is kept out of sight.
    const passing = document
      .getAnimations()
      // What follows a scrollbar passes only with it.
      .filter(({ timeline }) => timeline instanceof DocumentTimeline)
      .filter(({ effect }) => effect?.getTiming().iterations !== Number.POSITIVE_INFINITY)
      .filter(({ effect }) => (effect as KeyframeEffect).target?.checkVisibility())
    await Promise.allSettled(passing.map((animation) => animation.finished))
    return (window as unknown as { axe: { run(): Promise<AxeResults> } }).axe.run()
  })
  return violations.map(({ id, nodes }) => `${id} ${nodes[0]?.html}`)
}
