/*
 * Finds the imports in the TypeScript files under src, tests left out, and lets importProblem
 * judge each. Problems are printed, and the exit code becomes 1.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { importProblem } from './importRules.js'

// Type imports count too: who needs another place's types depends on it.
const imports =
  /^(?:import|export)\b[^'"]*?from '([^']+)'|^import '([^']+)'|\bimport\('([^']+)'\)/gm

/**
 * A match fills one of three groups, for from '…', a bare import or a late import('…'), so ??
 * picks the module's name.
 */
const problems = readdirSync('src', { recursive: true })
  .map((file) => posix.join('src', file.replaceAll('\\', '/')))
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file))
  .flatMap((file) =>
    [...readFileSync(file, 'utf8').matchAll(imports)]
      .map(([, from, plain, late]) => from ?? plain ?? late)
      .map((module) => ({ file, module, problem: importProblem(file, module) }))
      .filter(({ problem }) => problem),
  )

for (const { file, module, problem } of problems) console.error(`${file}: '${module}': ${problem}.`)
if (problems.length > 0) {
  console.error('ARCHITECTURE.md shows who may import whom.')
  process.exitCode = 1
}
