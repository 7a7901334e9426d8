import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'

/**
 * Builds both agents into a folder, each with a launcher that can be chosen as the agent's program:
 * `claude` and `codex`. They live in the world beside them, like the browser plugin `cua-repl.mjs`.
 *
 * @param {string} folder
 */
export async function buildAgents(folder) {
  await build({
    entryPoints: ['claude', 'codex', 'cua-repl'].map((name) => `test/agents/${name}.ts`),
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20.19',
    logLevel: 'warning',
  })
  mkdirSync(join(folder, 'world'), { recursive: true })
  for (const name of ['claude', 'codex']) {
    const program = join(folder, `${name}.mjs`)
    // An agent's SDK takes away what Node.js itself would read, and the clock with it.
    const clock = `\${TEST_CLOCK:+--require="$TEST_CLOCK"}`
    writeProgram(join(folder, name), `exec "${process.execPath}" ${clock} "${program}" "$@"`)
  }
  // The program with which a Linux desktop opens links: here it notes them.
  mkdirSync(join(folder, 'bin'), { recursive: true })
  const opened = join(folder, 'world', 'opened.txt')
  writeProgram(join(folder, 'bin', 'xdg-open'), `printf '%s\\n' "$1" >> "${opened}"`)
}

function writeProgram(file, command) {
  writeFileSync(file, `#!/bin/sh\n${command}\n`)
  chmodSync(file, 0o755)
}
