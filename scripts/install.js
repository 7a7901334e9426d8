import { spawnSync } from 'node:child_process'
import { findCommand, giveUp, installCommand, missingStep, noteBuilt } from './prepare.js'

// Only one such process works in this folder at a time, and another may have done it meanwhile.

const step = missingStep()
if (step) {
  // An interrupted npm needs seconds to take away its work. Whoever comes next waits for this process.
  process.on('SIGINT', () => {})
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const { status } = spawnSync(npm, [step], { stdio: 'inherit', shell: npm.endsWith('.cmd') })
  if (status !== 0) explainFailure()
  noteBuilt()
}

function explainFailure() {
  const missing = ['python3', 'make', 'g++'].filter((command) => !findCommand(command))
  giveUp(
    missing.length > 0 && process.platform === 'linux'
      ? `The packages could not be installed; the database needs a compiler: ${installCommand(missing)}`
      : 'The packages could not be installed; npm says why above.',
  )
}
