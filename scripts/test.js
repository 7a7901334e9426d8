/*
 * Runs the build, type, lint and import checks side by side, then the tests, and sums them up in a
 * few lines and one exit code. Tools and packages come first, as several checks start programs out
 * of `node_modules`. Each check is a child process that `run` turns into a name and an exit code.
 * A failed check doesn't hold back the tests, so one start shows the state of both.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findCommand, giveUp, installCommand, preparePackages } from './prepare.js'

// Each tool by its command, with the Debian package that brings it.
const tools = {
  chromium: 'chromium',
  Xvfb: 'xvfb',
  openbox: 'openbox',
  xdotool: 'xdotool',
  'dbus-daemon': 'dbus',
  'gnome-keyring-daemon': 'gnome-keyring',
  git: 'git',
  rg: 'ripgrep',
  unzip: 'unzip',
}
const compilers = { python3: 'python3', make: 'make', 'g++': 'g++' }

// Comes before the packages, whose installation may need the compilers that this brings.
if (process.platform === 'linux') prepareTools()
preparePackages()

/**
 * A fresh folder for each start, so that a report found there can't be left from an earlier one.
 */
const results = mkdtempSync(join(tmpdir(), 'tavrin-tests-'))
const report = join(results, 'report.json')
const checks = await Promise.all([
  run('Build', 'scripts/build.js'),
  run('Types', 'node_modules/typescript/bin/tsc', '--noEmit'),
  run('Lint', 'node_modules/@biomejs/biome/bin/biome', 'check'),
  run('Imports', 'scripts/checkImports.js'),
])
/**
 * Starts only when the build has ended. Arguments of this command go on to vitest, such as the
 * name of one test file.
 */
const tests = await run(
  'Tests',
  'node_modules/vitest/vitest.mjs',
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${report}`,
  ...process.argv.slice(2),
)

for (const { name, code } of [...checks, tests]) if (code !== 0) console.log(`${name}: failed`)
console.log(existsSync(report) ? countTests(readFileSync(report, 'utf8')) : 'No test has run.')
rmSync(results, { recursive: true })
process.exitCode = [...checks, tests].every(({ code }) => code === 0) ? 0 : 1

function run(name, ...command) {
  // Resolves on failure too, so `Promise.all` waits for the other checks. A child ended by a
  // signal has the code `null`, which isn't 0 and so counts as failed.
  return new Promise((resolve) => {
    const child = spawn(process.execPath, command, { stdio: ['ignore', 'inherit', 'inherit'] })
    child.on('close', (code) => resolve({ name, code }))
  })
}

function countTests(json) {
  const { numPassedTests, numFailedTests, numPendingTests, testResults } = JSON.parse(json)
  // A file that could not even be loaded holds no test that could fail.
  const broken = testResults.filter(
    ({ status, assertionResults }) =>
      status === 'failed' && !assertionResults.some((test) => test.status === 'failed'),
  )
  const skipped = numPendingTests > 0 ? `, ${numPendingTests} skipped` : ''
  // With 10 tests passed, 1 failed and one file that didn't load, this gives `10 passed, 2
  // failed`.
  return `${numPassedTests} passed, ${numFailedTests + broken.length} failed${skipped}`
}

function prepareTools() {
  const needed = existsSync('node_modules') ? tools : { ...tools, ...compilers }
  const otherBrowser = process.env.TAVRIN_BROWSER ?? findCommand('google-chrome')
  // Another browser stands in for chromium alone; the rest must be found on the PATH by their own
  // names.
  const missing = Object.keys(needed).filter(
    (command) => !findCommand(command) && !(command === 'chromium' && otherBrowser),
  )
  if (missing.length === 0) return
  const packages = missing.map((command) => needed[command])
  // Installing takes root and apt-get. Without both, the command ends here and names what to
  // install by hand.
  if (process.getuid() !== 0 || !findCommand('apt-get')) {
    giveUp(`The tests need ${missing.join(', ')}: ${installCommand(packages)}`)
  }
  console.log(`Installing ${packages.join(', ')}…`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const options = { stdio: ['ignore', 'ignore', 'inherit'], env }
  spawnSync('apt-get', ['update'], options)
  const install = ['install', '--yes', '--no-install-recommends', ...packages]
  if (spawnSync('apt-get', install, options).status !== 0) {
    giveUp(`The tests need ${packages.join(', ')}, which could not be installed.`)
  }
}
