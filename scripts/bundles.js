import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { giveUp, projectFolder } from './prepare.js'

// Failures are reported by bundle name, line and column, so the names of these files are fixed.
const processes = [
  'launch',
  'main',
  'bridge',
  'page',
  'agent-worker',
  'health-worker',
  'conversation-import-worker',
  'document-worker',
  'routine-store-worker',
]
const pageFolder = 'src/renderer/main_window'
const builtPage = 'dist/main_window'
const notesFile = 'dist/.inputs.json'

/** Whether no sources have changed since their bundles were built. */
export function isBuilt() {
  process.chdir(projectFolder)
  const notes = readNotes()
  return bundles().every(({ name }) => isFresh(notes[name]))
}

/** Builds every bundle whose sources have changed since it was built, and answers their names. */
export async function buildChanged() {
  process.chdir(projectFolder)
  const notes = readNotes()
  const changed = bundles().filter(({ name }) => !isFresh(notes[name]))
  if (changed.length === 0) return []
  console.log('Building…')
  await Promise.all(
    changed.map(async ({ name, build }) => {
      notes[name] = noteInputs(
        await build().catch((error) => giveUp(`${name} could not be built: ${error.message}`)),
      )
    }),
  )
  replaceFile(notesFile, JSON.stringify(notes))
  return changed.map(({ name }) => name)
}

/** In one step, for another command may read the file at this moment, or build it too. */
function replaceFile(file, content) {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(`${file}.${process.pid}`, content)
  renameSync(`${file}.${process.pid}`, file)
}

/**
 * The bundles whose entry exists. `build` answers the files that it was made from; `watch` resolves
 * after the first build and calls back after each one.
 */
export function bundles() {
  const existing = processes
    .map((name) => ({ name, entry: entryOf(name) }))
    .filter(({ entry }) => existsSync(entry))
    .map(({ name, entry }) => ({
      name,
      build: () => buildProcess(name, entry),
      watch: (built) => watchProcess(name, entry, built),
    }))
  if (existsSync(`${pageFolder}/index.html`)) {
    existing.push({ name: 'index', build: buildPage, watch: watchPage })
  }
  return existing
}

function entryOf(name) {
  return ownPlaces[name] ?? `src/${name}/${name}.ts`
}

const ownPlaces = {
  launch: 'src/main/start/launch.ts',
  // The desktop layer's own half in the page belongs to the layer.
  page: 'src/platform/page/page.ts',
}

/**
 * How esbuild makes one process's bundle; tests make theirs the same way.
 * @returns {import('esbuild').BuildOptions & { metafile: true }}
 */
export function processOptions(name, entry, outfile = `dist/${name}.js`) {
  return {
    entryPoints: [entry],
    outfile,
    bundle: true,
    sourcemap: true,
    metafile: true,
    logLevel: 'warning',
    // Whoever runs it reads the whole text, which V8 does faster and in half the memory while it's ASCII.
    charset: 'ascii',
    ...(name === 'bridge' || name === 'page'
      ? // Small, because the browser reads it again for every window before the page may load.
        { platform: 'browser', format: 'iife', target: 'chrome120', minify: true }
      : {
          platform: 'node',
          target: 'node20.19',
          plugins: [{ name: 'escape-patterns', setup: escapePatterns }],
          minifyWhitespace: true,
          lineLimit: 200,
          // Packages with a native part or other files find them beside their own. The agent SDK is one
          // big file, which a process that only waits for work must not read at its start.
          external: [
            'better-sqlite3',
            '@napi-rs/keyring',
            '@vscode/ripgrep',
            'pdfjs-dist',
            '@anthropic-ai/claude-agent-sdk',
          ],
          ...(name === 'main' ? plainScript : moduleWithRequire),
        }),
  }
}

// Older packages in the bundles still call `require` for Node's modules.
const moduleWithRequire = {
  format: 'esm',
  banner: {
    js: "import { createRequire as bundleRequire } from 'node:module'; const require = bundleRequire(import.meta.url);",
  },
}

/** Holds no `import`, so that it can run as a script too: only of scripts, compiled code can be kept. */
const plainScript = {
  format: 'cjs',
  define: { 'import.meta.url': 'programUrl' },
  supported: { 'dynamic-import': false },
  banner: {
    js: `(() => { 'use strict'
const { createRequire } = process.getBuiltinModule('node:module')
const programUrl = process.getBuiltinModule('node:url').pathToFileURL(process.argv[1]).href
const require = createRequire(programUrl)
const module = {}`,
  },
  footer: { js: '})()' },
}

/** With `charset: 'ascii'`, esbuild leaves only regular expressions their other characters. */
function escapePatterns(build) {
  const { write = true } = build.initialOptions
  build.initialOptions.write = false
  build.onEnd(({ outputFiles = [] }) => {
    for (const file of outputFiles) {
      if (file.path.endsWith('.js')) file.contents = Buffer.from(escapeAll(file.text))
      if (write) replaceFile(file.path, file.contents)
    }
  })
}

function escapeAll(program) {
  // An escaped character must not keep its backslash: it would escape the one that is added.
  return program.replace(/\\.|[^\0-\x7f]/g, (found) => {
    const code = found.charCodeAt(found.length - 1)
    return code < 128 ? found : `\\u${code.toString(16).padStart(4, '0')}`
  })
}

async function buildProcess(name, entry) {
  const { build } = await import('esbuild')
  const { metafile, outputFiles } = await build({ ...processOptions(name, entry), write: false })
  for (const { path, contents } of outputFiles) replaceFile(path, contents)
  return Object.keys(metafile.inputs)
}

async function watchProcess(name, entry, built) {
  const { context } = await import('esbuild')
  const options = processOptions(name, entry)
  await new Promise((resolve) => {
    const setup = (build) =>
      build.onEnd(({ errors }) => {
        if (errors.length === 0) built()
        resolve()
      })
    context({ ...options, plugins: [{ name: 'tell', setup }] }).then((watched) => watched.watch())
  })
}

async function buildPage() {
  // Whoever starts the build, also a test, gets the libraries as they are for use.
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  // Style sheets that only other style sheets name and the public files are no modules, so each of
  // the page counts.
  const others = readdirSync(pageFolder, { recursive: true }).filter(
    (file) => file.endsWith('.css') || dirname(file) === 'public',
  )
  const inputs = ['index.html', ...others].map((file) => join(pageFolder, file))
  const options = pageOptions({
    name: 'note-inputs',
    buildEnd() {
      for (const id of this.getModuleIds()) inputs.push(relative(projectFolder, id.split('?')[0]))
    },
  })
  const staging = `${builtPage}.${process.pid}`
  options.build.outDir = join(projectFolder, staging)
  await build(options)
  replacePage(staging)
  return inputs.filter((file) => existsSync(file))
}

/** A window that opens meanwhile finds a whole page: the file that names all others comes last. */
function replacePage(staging) {
  const filesOf = (folder) =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
  const files = filesOf(staging).filter((file) => file !== 'index.html')
  for (const file of [...files, 'index.html']) {
    const target = join(builtPage, file)
    mkdirSync(dirname(target), { recursive: true })
    renameSync(join(staging, file), target)
  }
  const isOfPage = new Set([...files, 'index.html'])
  for (const file of filesOf(builtPage))
    if (!isOfPage.has(file)) rmSync(join(builtPage, file), { force: true })
  rmSync(staging, { recursive: true })
}

async function watchPage(built) {
  process.env.NODE_ENV = 'development'
  const { build } = await import('vite')
  const options = pageOptions()
  options.build.watch = {}
  const watcher = await build(options)
  await new Promise((resolve) => {
    watcher.on('event', ({ code, result }) => {
      result?.close()
      if (code === 'END') built()
      if (code === 'END' || code === 'ERROR') resolve()
    })
  })
}

function pageOptions(...plugins) {
  return {
    configFile: false,
    root: pageFolder,
    // The page is served at the root of its own origin, whatever its route is called.
    base: '/',
    logLevel: 'warn',
    build: {
      outDir: join(projectFolder, builtPage),
      emptyOutDir: true,
      sourcemap: true,
      target: 'chrome120',
      chunkSizeWarningLimit: 10_000,
      rolldownOptions: {
        output: {
          // The log knows the page's own files by the beginning of their names.
          chunkFileNames: 'assets/index-[name]-[hash].js',
          // For the page as for the main process: half the memory, and less to read.
          charset: 'ascii',
        },
        onLog(level, log, tell) {
          // Libraries mark what a server may not run; there is no server.
          if (log.code !== 'MODULE_LEVEL_DIRECTIVE') tell(level, log)
        },
      },
    },
    plugins: [...plugins, { name: 'copy-pdf-parts', writeBundle: copyPdfParts }],
  }
}

/** What the reader of PDFs only asks for when a document needs it. */
function copyPdfParts({ dir }) {
  for (const part of ['wasm', 'cmaps', 'standard_fonts'])
    cpSync(`node_modules/pdfjs-dist/${part}`, join(dir, 'pdfjs', part), { recursive: true })
}

function readNotes() {
  try {
    return JSON.parse(readFileSync(notesFile, 'utf8'))
  } catch {
    return {}
  }
}

function noteInputs(files) {
  const always = ['scripts/bundles.js', 'package-lock.json']
  // The lock file stands for the packages, whose thousands of files every start would look at.
  const own = files.filter((file) => !file.startsWith('node_modules/'))
  return Object.fromEntries([...always, ...own].map((file) => [file, stateOf(file)]))
}

function isFresh(inputs) {
  return inputs !== undefined && Object.entries(inputs).every(([f, state]) => stateOf(f) === state)
}

function stateOf(file) {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats && `${stats.mtimeMs} ${stats.size}`
}
