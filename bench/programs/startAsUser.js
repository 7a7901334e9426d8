import { resolve } from 'node:path'
import { buildChanged } from '../../scripts/bundles.js'
import { preparePackages } from '../../scripts/prepare.js'
import { runProgram } from '../../scripts/runProgram.js'

const [program] = process.argv.splice(2, 1)
preparePackages()
await buildChanged()
runProgram(resolve(program))
