/*
 * Tests the compiled code that `runProgram` keeps beside a program, under the program's name with
 * '.compiled' added. Each program pushes a word into a global list, so the answers show which code
 * ran and how often.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runProgram } from '../scripts/runProgram.js'
import { makeTestFolder } from './support/makeTestFolder.ts'

test('compiled code that is of another program or damaged is never run', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // The arguments and the timers belong to the whole process, so both are put back even if the
  // test fails.
  const [, started] = process.argv
  onTestFinished(() => {
    vi.useRealTimers()
    process.argv[1] = started!
  })
  const program = join(await makeTestFolder(), 'main.js')
  const compiled = `${program}.compiled`
  const run = () => {
    const answers: string[] = []
    Object.assign(globalThis, { answers })
    runProgram(program)
    // By then, whatever a start needs has run.
    vi.runAllTimers()
    return answers
  }

  await writeFile(program, `(() => { answers.push('one') })()`)
  expect(run()).toEqual(['one'])
  // The same bytes after a second run show that the kept code was not replaced without need.
  const kept = await readFile(compiled)
  expect(run()).toEqual(['one'])
  expect(await readFile(compiled)).toEqual(kept)

  await writeFile(program, `(() => { answers.push('two') })()`)
  expect(run()).toEqual(['two'])

  const damaged = await readFile(compiled)
  // `fill` zeroes the second half in place and returns the same buffer, so `damaged` now equals
  // what is on disk, and the check below shows that the file was written anew.
  await writeFile(compiled, damaged.fill(0, damaged.length / 2))
  expect(run()).toEqual(['two'])
  expect(await readFile(compiled)).not.toEqual(damaged)

  // What cannot be kept, as on a full disk, leaves nothing.
  await rm(compiled)
  // A folder of that name makes the writing fail. The program must still run, and the listing
  // shows that no temporary file stays behind.
  await mkdir(compiled)
  expect(run()).toEqual(['two'])
  expect(await readdir(dirname(program))).toEqual(['main.js', 'main.js.compiled'])
})
