/*
 * Measures what the channel contract costs: loading it in a fresh process, and checking a page of
 * 500 memory summaries. For the first, esbuild bundles the contract and the whole of zod into
 * separate modules, and the two are loaded in turn. For the second, readAnswer is set against
 * parsing the same page from JSON.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildSync } from 'esbuild'
import { ChannelContract, type ResponseOf } from '../src/shared/contract/ChannelContract.ts'
import { readAnswer } from '../src/shared/contract/readAnswer.ts'
import { medianTimes, middle, report } from './report.ts'

// The library stands whole beside the contract, which carries only the parts that it uses.
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// Bundled modules can be loaded from the temporary folder, where no packages are installed. The
// ending .mjs makes Node read them as ES modules without a package.json.
buildSync({
  entryPoints: { contract: 'src/shared/contract/ChannelContract.ts', library: 'zod' },
  outdir: folder,
  outExtension: { '.js': '.mjs' },
  bundle: true,
  format: 'esm',
  target: 'node20.19',
})

const loads: number[] = []
const libraryLoads: number[] = []
for (let times = 0; times < 21; times++) {
  loads.push(loadTime('contract'))
  libraryLoads.push(loadTime('library'))
}
rmSync(folder, { recursive: true })
report('Loading all channels, against the schema library', middle(loads), middle(libraryLoads), 3)

const page = Array.from({ length: 500 }, (_, index) => makeSummary(index))
const text = JSON.stringify(page)
const { response } = ChannelContract['memory.list']
const [check, read] = await medianTimes(
  201,
  () => void readAnswer(response, page),
  () => void JSON.parse(text),
)
report('Checking 500 memory summaries, against reading their JSON', check, read, 0.8)

/** How long a fresh process takes to load a module, without the start of the process itself. */
function loadTime(name: string) {
  const { href } = pathToFileURL(join(folder, `${name}.mjs`))
  // A process keeps a module once it is loaded, so each reading needs a new one. The clock starts
  // inside it, after Node is up. JSON.stringify turns the address into a valid string literal.
  const program = `const start = performance.now()
    await import(${JSON.stringify(href)})
    console.log(performance.now() - start)`
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '--eval', program])
  return Number(stdout.toString())
}

function makeSummary(index: number): ResponseOf<'memory.list'>[number] {
  return {
    schemaVersion: 1,
    id: `document-${index}`,
    kind: 'note',
    title: `Preparing the quarterly review, part ${index}`,
    path: `notes/2024/quarterly-review-${index}.md`,
    revision: index.toString(16).padStart(64, '0'),
    frontmatter: { id: `document-${index}`, type: 'note', tags: ['review', 'finance'] },
    links: ['people/sam-rivers', 'projects/expansion'],
    createdAt: '2024-03-01T08:00:00Z',
    updatedAt: '2024-04-01T08:00:00+02:00',
    preview: 'Numbers to check before the meeting, and who promised to bring them. '.repeat(4),
  }
}
