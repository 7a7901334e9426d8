/*
 * Starts the program named first, after taking its path out of process.argv.
 */
import { resolve } from 'node:path'
import { startProgram } from '../../scripts/startProgram.js'

const [program] = process.argv.splice(2, 1)
await startProgram(resolve(program))
