import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildChanged } from './bundles.js'
import { preparePackages, projectFolder } from './prepare.js'

const folder = process.cwd()
preparePackages()
await buildChanged()
process.chdir(folder)

// The application runs in this very process: a second start of Node.js would only cost time.
const program = join(projectFolder, 'dist', 'main.js')
process.argv[1] = program
await import(pathToFileURL(program).href)
