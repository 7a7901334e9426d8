import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildChanged, processOptions } from './bundles.js'
import { preparePackages, projectFolder } from './prepare.js'

// Runs a program of `test/programs/` that has a command of its own, such as `npm run trial`.

preparePackages()
await buildChanged()
const { build } = await import('esbuild')
const [name] = process.argv.splice(2, 1)
const program = join(projectFolder, `dist/${name}.js`)
const options = processOptions(name, `test/programs/${name}.ts`, program)
await build({ ...options, packages: 'external' })
await import(pathToFileURL(program).href)
