/*
 * Measures how fast generated workspaces open, search, back up and change, each against a plainer
 * way of doing similar work. Two workspaces and two programs are made in one temporary folder,
 * then the measurements run one after the other. Opening, searching and changing happen in child
 * processes: start takes a child's first message as its figures, and ask then trades one order for
 * one number. The pairs go to report, mostly with the greatest share that the first may have of
 * the second.
 */
import { fork, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WorkspaceBackupService } from '../src/workspace/backup/WorkspaceBackupService.ts'
import { buildPrograms } from '../test/support/buildPrograms.ts'
import { makePlainChange } from './makePlainChange.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import type { MemoryOrder } from './programs/memory.ts'
import { medianTimes, middle, report, timeOf } from './report.ts'

type Figures = Record<string, number>

// Open workspaces have processes of their own, and this one stays small: other programs start slowly
// from a process with much memory, and the garbage of one side must not slow the other.
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))
await buildPrograms(folder, {
  memory: 'bench/programs/memory.ts',
  plainIndex: 'bench/programs/plainIndex.ts',
})
const small = join(folder, 'Small')
const large = join(folder, 'Large')
await makeWorkspace(small, 1000)
const titles = await makeWorkspace(large, 10_000)

// The functions read small, large and titles, so these calls must stand below them. The large
// workspace is changed last, after its other measurements.
await measureOpening()
await measureSearch()
await measureBackup()
await measureChange(small, '1,000')
await measureChange(large, '10,000')

async function measureOpening() {
  // Only the first opening has to give ids to the documents of other programs.
  await run('memory', large, folder)
  const own: Figures[] = []
  const plain: Figures[] = []
  for (let round = 0; round < 3; round++) {
    own.push(await run('memory', large, folder))
    plain.push(await run('plainIndex', join(large, 'vault')))
  }
  // Each figure gets its own middle, so listing and opening may come from different rounds.
  const median = (all: Figures[], name: string) => middle(all.map((figures) => figures[name]!))
  const [listing, opening] = [median(own, 'listing'), median(own, 'opening')]
  report('Until the list is there, against reading the texts', listing, median(plain, 'reading'))
  report('Until searches answer, against indexing', opening, median(plain, 'indexing'), 1.5)
  const [size, plainSize] = [median(own, 'megabytes'), median(plain, 'megabytes')]
  report('Memory, against the texts and their index', size, plainSize, undefined, 'MB')
}

async function measureSearch() {
  const { ask, end } = await start('memory', large, folder)
  const times: number[] = []
  const plainTimes: number[] = []
  for (const title of titles.slice(0, 10)) {
    for (let length = 1; length <= title.length; length++) {
      const search = title.slice(0, length)
      times.push(await ask({ search }))
      plainTimes.push(await timeOf(() => searchPlainly(search)))
    }
  }
  await end()
  const reportShare = (name: string, share: number) => {
    // With 200 sorted times, 0.95 gives index 190, the 191st smallest. Each list is sorted by
    // itself, so the two times needn't belong to the same search.
    const [time, plainTime] = [times, plainTimes].map((all) => all[Math.floor(all.length * share)]!)
    // It must be faster, and never take more than 20 ms.
    const aim = Math.min(1, 20 / plainTime!)
    // If ripgrep takes 50 ms, the aim is 20 / 50 = 0.4 of its time; if it takes 10 ms, the aim
    // stays 1.
    report(`A search at each letter typed, ${name}, against ripgrep`, time!, plainTime!, aim)
  }
  // reportShare reads by position, so sorting comes first. Without the comparison, numbers would
  // sort as text, with 10 before 9.
  for (const all of [times, plainTimes]) all.sort((a, b) => a - b)
  reportShare('median', 0.5)
  reportShare('95th percentile', 0.95)
}

function searchPlainly(text: string) {
  const options = ['--files-with-matches', '--ignore-case', '--fixed-strings']
  // ripgrep ends with status 1 when nothing matches, which sets no error; a program that can't be
  // started does. The -- keeps a title that begins with a hyphen from being read as an option.
  const { error } = spawnSync('rg', [...options, '--', text, join(large, 'vault')], {
    stdio: 'ignore',
  })
  if (error) throw error
}

async function measureBackup() {
  const copy = join(folder, 'Copy')
  // Both ways return this instead of calling it, so removing the copy is no part of their own
  // work.
  const removeCopy = () => rmSync(copy, { recursive: true })
  const [backup, plainCopy] = await medianTimes(
    5,
    async () => {
      await new WorkspaceBackupService().createFullBackup(large, copy)
      return removeCopy
    },
    () => {
      cpSync(large, copy, { recursive: true })
      for (const entry of readdirSync(copy, { recursive: true, withFileTypes: true })) {
        if (!entry.isFile()) continue
        const content = readFileSync(join(entry.parentPath, entry.name))
        createHash('sha256').update(content).digest('hex')
      }
      return removeCopy
    },
  )
  report('A full backup, against a copy and its digests', backup, plainCopy, 1.5)
}

async function measureChange(root: string, count: string) {
  const { ask, end } = await start('memory', root, folder)
  // The answer to change 0 is dropped, so whatever the first change costs extra stays out of the
  // 50 times.
  await ask({ change: 0 })
  const changePlainly = makePlainChange(root, `${root}-plain`)
  const times: number[] = []
  const plainTimes: number[] = []
  for (let change = 1; change <= 50; change++) {
    times.push(await ask({ change }))
    plainTimes.push(await timeOf(changePlainly))
  }
  await end()
  const name = `A change among ${count} documents, against writing its files`
  report(name, middle(times), middle(plainTimes), 1.5)
}

async function run(program: string, ...args: string[]) {
  const { figures, end } = await start(program, ...args)
  await end()
  return figures
}

/** Starts a program and waits for the figures that it gives first. */
async function start(program: string, ...args: string[]) {
  const child = fork(join(folder, `${program}.mjs`), args, { execArgv: ['--expose-gc'] })
  // Messages carry no id: whichever comes next counts as the answer. So each ask must be awaited
  // before the next one, or both would get the same number.
  const nextMessage = async () => (await once(child, 'message'))[0]
  const figures: Figures = await nextMessage()
  const ask = (order: MemoryOrder): Promise<number> => {
    child.send(order)
    return nextMessage()
  }
  const end = async () => {
    child.kill()
    await once(child, 'exit')
  }
  return { figures, ask, end }
}
