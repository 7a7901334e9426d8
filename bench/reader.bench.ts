import type { ReaderMeasures } from '../test/programs/markdownReader.tsx'
import { showParts } from '../test/support/showParts.ts'
import { report } from './report.ts'

// A text of any kind, also a stranger's, must not make the window stand still.
const page = await showParts('test/programs/markdownReader.tsx')
page.setDefaultTimeout(0)

const fill = (text: string, length: number) => text.repeat(Math.ceil(length / text.length))
const prose = fill(
  'The [[Harbor]] opens in **May**, and the [terms](https://example.com) hold for ten years.\n\n',
  480_000,
)
const texts = {
  '480 kB of prose': prose,
  '300 kB of formulas': fill('max_load = 3 * x_1 * y_2\n', 300_000),
  'A list nested 1,500 deep': Array.from(
    { length: 1500 },
    (_, depth) => `${'  '.repeat(depth)}- item`,
  ).join('\n'),
  'A table of 480 kB': `| name | sum |\n| - | - |\n${fill('| Ann | 100<br>200 |\n', 480_000)}`,
  'A mail full of signs': fill('- - > *a* `b` [c](d) <e> [[f]] ![g](h) | _i_\n', 480_000),
}

const hold = (text: string) =>
  page.evaluate(
    (given) => (window as unknown as { reader: ReaderMeasures }).reader.longestHold(given),
    text,
  )
// The code of a page gets faster while it runs.
await hold(prose)

for (const [name, text] of Object.entries(texts)) {
  const [holds, floors]: [number[], number[]] = [[], []]
  for (let round = 0; round < 3; round++) {
    holds.push(await hold(text))
    floors.push(await hold(text.slice(0, 10_000)))
  }
  const title = `${name}: the longest stand-still until all is drawn, against its first 10 kB`
  // Of hundreds of frames, the longest is the one in which the computer did something else.
  report(title, Math.min(...holds), Math.min(...floors), 2)
}

const words = Array.from({ length: 100 }, (_, index) => `word ${index} `)
const growth = (text: string) =>
  page.evaluate(
    ([given, steps]) =>
      (window as unknown as { reader: ReaderMeasures }).reader.growthTime(given, steps),
    [text, words] as const,
  )
report(
  'A few words more at the end of 200 kB, against the same at the end of 2 kB',
  await growth(prose.slice(0, 200_000)),
  await growth(prose.slice(0, 2000)),
  2,
)
await page.context().browser()!.close()
