/*
 * Compares local file work with the command-line tools that do the same: searching with ripgrep,
 * reading and hashing a large log with `sha256sum`, and moving a file between disks with `cp`. A
 * last measure shows how long the event loop stalls while a command floods its output. The
 * measures run one after another, so none slows another down.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { cpSync, mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { rgPath } from '@vscode/ripgrep'
import { executeCommand } from '../src/runtime/local/commands/executeCommand.ts'
import { CopyStages } from '../src/runtime/local/files/CopyStages.ts'
import { moveItem } from '../src/runtime/local/files/moveItem.ts'
import { searchFiles } from '../src/runtime/local/files/searchFiles.ts'
import { readStartAndHash } from '../src/shared/node/storage/copyFile.ts'
import { medianTimes, report } from './report.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// Another disk, on Linux.
const otherDisk = mkdtempSync('/dev/shm/tavrin-bench-')
// Runs at the end and also after an uncaught error. Only synchronous work is possible here.
process.on('exit', () => {
  for (const place of [folder, otherDisk]) rmSync(place, { recursive: true })
})
const run = (program: string, ...given: string[]) => spawnSync(program, given, { stdio: 'ignore' })

await measureSearch()
await measureLog()
await measureMove()
await measureNoise()

async function measureSearch() {
  const documents = join(folder, 'documents')
  for (let number = 0; number < 10_000; number++) {
    const place = join(documents, String(number % 100))
    mkdirSync(place, { recursive: true })
    const text = `# Note ${number}\n${'The plant in Birkholm makes pumps.\n'.repeat(80)}`
    // Every 200th note has the needle, so 50 files match and the limit of 100 never cuts the
    // search short. As 200 is a multiple of 100, all of them lie in folder `0`.
    writeFileSync(join(place, `${number}.md`), number % 200 ? text : `${text}The needle is here.\n`)
  }
  const options = { query: 'needle', caseSensitive: false, limit: 100, isHidden: () => false }
  const { signal } = new AbortController()
  const [own, plain] = await medianTimes(
    9,
    () => searchFiles(documents, { ...options, signal }),
    () => run(rgPath, '--fixed-strings', '--ignore-case', 'needle', documents),
  )
  report('Searching 10,000 documents, against ripgrep', own, plain, 2)
}

async function measureLog() {
  const log = join(folder, 'large.log')
  writeFileSync(log, 'The first line\n')
  // Grows the file without writing it: the rest reads as zeros, and where the file system allows
  // holes it takes hardly any room.
  truncateSync(log, 3 * 1024 ** 3)
  const [own, plain] = await medianTimes(
    3,
    () => readStartAndHash(log, 256_000),
    () => run('sha256sum', log),
  )
  report('Reading the start of a log of 3 GB, against sha256sum', own, plain, 1.5)
  rmSync(log)
}

async function measureMove() {
  const source = join(folder, 'film')
  const copy = join(otherDisk, 'film')
  writeFileSync(source, randomBytes(500_000_000))
  // A move takes the source away, so each round needs a spare copy to put it back from.
  const spare = join(folder, 'spare')
  const stages = new CopyStages(join(folder, 'moves'))
  cpSync(source, spare)
  const [own, plain] = await medianTimes(
    5,
    async () => {
      await moveItem(source, copy, { stages, inTurn: (work) => work() })
      // Handed back rather than done here, so that restoring the file is kept apart from the move
      // itself.
      return () => {
        rmSync(copy)
        cpSync(spare, source)
      }
    },
    () => {
      run('cp', source, copy)
      run('sha256sum', source)
      run('sha256sum', copy)
      return () => rmSync(copy)
    },
  )
  report('Moving 500 MB to another disk, against cp and sha256sum', own, plain, 1.5)
}

/** Nothing else may wait for a program that prints as fast as it can. */
async function measureNoise() {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const signal = AbortSignal.timeout(3000)
  const environment = { PATH: process.env.PATH! }
  // `yes` never ends by itself. The signal stops it after three seconds, and the rejection this
  // may bring is expected.
  await executeCommand({ command: 'yes', folder, environment, signal }).catch(() => {})
  delay.disable()
  // The 100th percentile is the longest pause; nanoseconds become milliseconds.
  const share = (part: number) => (delay.percentile(part) / 1e6).toFixed(1)
  console.log(
    `Pauses while a command prints without end: ${share(50)} ms, at most ${share(100)} ms`,
  )
}
