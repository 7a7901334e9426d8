import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildChanged, processOptions } from './bundles.js'
import { preparePackages, projectFolder } from './prepare.js'

// Starts the application for trying it out, with a home and AI agents of its own.

preparePackages()
await buildChanged()
const { build } = await import('esbuild')
const program = join(projectFolder, 'dist/trial.js')
const options = processOptions('trial', 'test/programs/trial.ts', program)
await build({ ...options, packages: 'external' })
await import(pathToFileURL(program).href)
