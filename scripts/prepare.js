import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

// The commands run on a fresh checkout, so this file needs nothing but Node.js.

export const projectFolder = fileURLToPath(new URL('..', import.meta.url))

/** Ends the command with one sentence that says what is missing and what brings it. */
export function giveUp(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Installs the packages unless those of the lock file are there; says `busy` before. */
export function preparePackages(busy = () => {}) {
  process.chdir(projectFolder)
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    giveUp(`Tavrin needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
  const step = missingStep()
  if (!step) return
  busy()
  console.log(
    step === 'ci' ? 'Installing the packages…' : 'Building the database for this Node.js…',
  )
  // Two installations in one folder would spoil each other. Only Linux has a command for that.
  const alone = findCommand('flock') ? ['flock', 'package-lock.json'] : []
  const [program, ...options] = [...alone, process.execPath, 'scripts/install.js']
  if (spawnSync(program, options, { stdio: 'inherit' }).status !== 0) process.exit(1)
}

/** What npm has to do before anything can run. */
export function missingStep() {
  if (!packagesAreInstalled()) return 'ci'
  return areBuiltForThisNode() ? undefined : 'rebuild'
}

export function findCommand(name) {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    const file = join(folder, name)
    try {
      accessSync(file, constants.X_OK)
      return file
    } catch {}
  }
  return undefined
}

export function installCommand(packages) {
  return `sudo apt-get install ${packages.join(' ')}`
}

/** Says for which version of Node.js the packages with native parts were built. */
const builtFor = join('node_modules', '.built-for-node')

export function noteBuilt() {
  writeFileSync(builtFor, process.versions.modules)
}

/** After an update of Node.js, the database can't be loaded any more. */
function areBuiltForThisNode() {
  if (!existsSync(builtFor)) noteBuilt()
  return readFileSync(builtFor, 'utf8') === process.versions.modules
}

// npm notes in node_modules what it has installed, last of all.
function packagesAreInstalled() {
  const note = join('node_modules', '.package-lock.json')
  if (!existsSync(note)) return false
  const installed = JSON.parse(readFileSync(note, 'utf8')).packages
  const wanted = JSON.parse(readFileSync('package-lock.json', 'utf8')).packages
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === '' || (installed[path] ? installed[path].version === version : optional),
  )
}
