/*
 * Starts the built application; its path is absolute, so any working folder will do.
 */
import { join } from 'node:path'
import { projectFolder } from './prepare.js'
import { startProgram } from './startProgram.js'

await startProgram(join(projectFolder, 'dist', 'main.js'))
