import { join } from 'node:path'
import { buildChanged } from './bundles.js'
import { preparePackages, projectFolder } from './prepare.js'
import { runProgram } from './runProgram.js'

const folder = process.cwd()
preparePackages()
await buildChanged()
process.chdir(folder)

// The application runs in this very process: a second start of Node.js would only cost time.
runProgram(join(projectFolder, 'dist', 'main.js'))
