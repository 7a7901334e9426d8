import { posix } from 'node:path'

// Each place with the others that it may import from. The first that holds a file counts, so a new
// folder follows the rules from its first file.
const withNode = ['shared', 'shared/node']
const frame = 'renderer/main_window/shell/root'
const places = {
  'shared/node': { imports: ['shared'] },
  shared: { imports: [], window: true },
  'platform/Desktop.ts': { imports: ['shared'] },
  'platform/page': { imports: ['shared', 'platform/Desktop.ts'], window: true },
  'platform/service': { imports: [...withNode, 'platform/Desktop.ts'] },
  platform: { imports: [...withNode, 'platform/Desktop.ts', 'platform/page', 'platform/service'] },
  bridge: { imports: ['shared', 'platform/page'], window: true },
  // The window's frame knows its pages, so what pages share lies elsewhere.
  'renderer/main_window/main.tsx': { imports: ['renderer', frame], window: true },
  [frame]: { imports: ['shared', 'renderer'], window: true },
  renderer: { imports: ['shared', 'bridge'], window: true },
  '*-worker': { imports: [...withNode, 'platform/service'] },
  main: { imports: [...withNode, 'platform', 'platform/Desktop.ts', 'subsystem'] },
  // Every other folder holds services of the main process, which get the desktop's members passed in.
  subsystem: { imports: [...withNode, 'platform/Desktop.ts', 'subsystem'] },
}

/** Says why a file of `src` must not import a module; answers nothing when it may. */
export function importProblem(file, module) {
  const from = placeOf(file)
  if (module.startsWith('node:')) {
    return places[from.place].window
      ? `${from.folder} also runs in the window, without Node.js`
      : ''
  }
  if (!module.startsWith('.')) return ''
  const to = placeOf(posix.join(posix.dirname(file), module))
  if (from.folder === to.folder || places[from.place].imports.includes(to.place)) return ''
  return `${from.folder} must not import from ${to.folder}`
}

/** The place of a file, and the folder that is this place: each worker is one of its own. */
function placeOf(file) {
  const path = file.replace(/^src\//, '')
  const [top] = path.split('/')
  if (path.startsWith('../') || path === file) return { place: 'outside', folder: top }
  if (top.endsWith('-worker')) return { place: '*-worker', folder: `src/${top}` }
  const place = Object.keys(places).find((name) => path === name || path.startsWith(`${name}/`))
  return place ? { place, folder: `src/${place}` } : { place: 'subsystem', folder: `src/${top}` }
}
