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
  const areInstalled = packagesAreInstalled()
  if (areInstalled && areBuiltForThisNode()) return
  busy()
  console.log(areInstalled ? 'Building the database for this Node.js…' : 'Installing the packages…')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const command = areInstalled ? 'rebuild' : 'ci'
  const { status } = spawnSync(npm, [command], { stdio: 'inherit', shell: npm.endsWith('.cmd') })
  if (status === 0) {
    writeFileSync(builtFor, process.versions.modules)
    return
  }
  const missing = ['python3', 'make', 'g++'].filter((command) => !findCommand(command))
  giveUp(
    missing.length > 0 && process.platform === 'linux'
      ? `The packages could not be installed; the database needs a compiler: ${installCommand(missing)}`
      : 'The packages could not be installed; npm says why above.',
  )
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

// npm notes in node_modules what it has installed, last of all.
/** Says for which version of Node.js the packages with native parts were built. */
const builtFor = join('node_modules', '.built-for-node')

/** After an update of Node.js, the database can't be loaded any more. */
function areBuiltForThisNode() {
  if (existsSync(builtFor)) return readFileSync(builtFor, 'utf8') === process.versions.modules
  writeFileSync(builtFor, process.versions.modules)
  return true
}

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
