import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { TurnLock } from '../../src/shared/node/storage/TurnLock.ts'

// A child process for the tests of turns: counts up in a file, where a count is lost as soon as two
// processes work at once, and reports each one.
const [folder = '', rounds] = process.argv.slice(2)
const lock = new TurnLock(folder, {
  waitMs: 15_000,
  busyError: () => new Error('busy'),
  retry: (step) => step(),
})

for (let round = 0; round < Number(rounds); round++) {
  await lock.run(async () => {
    const file = join(folder, 'count')
    const count = Number(await readFile(file, 'utf8'))
    process.send?.(count)
    await writeFile(file, String(count + 1))
  })
}
process.disconnect?.()
