/*
 * Bundles each chosen benchmark into dist and runs it in a Node process of its own, waiting for
 * its end before the next one.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { buildChanged, processOptions } from './bundles.js'
import { giveUp, preparePackages } from './prepare.js'

// Measures one file after the other, so that none disturbs the next. Takes parts of file names.

preparePackages()
await buildChanged()
const { build } = await import('esbuild')
const chosen = process.argv.slice(2)
const files = (existsSync('bench') ? readdirSync('bench') : [])
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => chosen.length === 0 || chosen.some((part) => file.includes(part)))
if (files.length === 0) giveUp('There is no such bench/*.bench.ts.')

for (const file of files) {
  // The process id keeps two runs at once from overwriting each other's program.
  const program = `dist/bench-${process.pid}.js`
  await build({ ...processOptions('bench', `bench/${file}`, program), packages: 'external' })
  console.log(`\n${file}`)
  const { status } = spawnSync(process.execPath, [program], { stdio: 'inherit' })
  rmSync(program)
  rmSync(`${program}.map`)
  // A failed benchmark doesn't stop the others, but the whole command still ends with 1.
  if (status !== 0) process.exitCode = 1
}
