/*
 * Builds the menus as plain data and supplies the texts of the about view. The application's own
 * entries carry a callback from the caller, while standard entries carry just the name of an
 * action. File, Edit, View and Window are the same on every platform; the platform decides where
 * About goes and whether an application menu comes first.
 */
import type {
  DesktopApplication,
  Menu,
  MenuEntry,
  StandardMenuAction,
} from '../../platform/Desktop.ts'

/** What the application's own entries do; each only asks the window to show something. */
interface MenuActions {
  openInformation: (view: 'about' | 'release-notes') => void
  openFeedback: () => void
  openAnnouncements: () => void
  openSetup: () => void
  openLegal: (document: 'terms' | 'privacy') => void
  openDiagnostics: () => void
}

/**
 * The platform is a parameter, so a caller can ask for the layout of another system than the one
 * it runs on.
 */
export function buildApplicationMenu(
  actions: MenuActions,
  platform: NodeJS.Platform = process.platform,
): Menu[] {
  const about = action('About Tavrin', () => actions.openInformation('about'))
  const help = [
    action('Release notes…', () => actions.openInformation('release-notes')),
    action('Send feedback…', actions.openFeedback),
    action('Announcements…', actions.openAnnouncements),
    action('Set Up Tavrin…', actions.openSetup),
    separator,
    action('Terms of Use…', () => actions.openLegal('terms')),
    action('Privacy Policy…', () => actions.openLegal('privacy')),
    separator,
    action('Diagnostics…', actions.openDiagnostics),
  ]
  // Without the application menu of macOS, About has no menu of its own to stand in and becomes
  // the last entry of Help.
  if (platform !== 'darwin') return [...standardMenus, { text: 'Help', entries: [...help, about] }]
  const application = [about, separator, standard('quit')]
  return [
    { text: 'Tavrin', entries: application },
    ...standardMenus,
    { text: 'Help', entries: help },
  ]
}

export function aboutInformation({ version }: Pick<DesktopApplication, 'version'>) {
  const copyright = 'Made by Haldrin\n© 2026 Marrowfield LLC'
  return { applicationName: 'Tavrin', applicationVersion: version, copyright }
}

/**
 * Must stand above the standard menus, which read it while the module loads; the functions below
 * are hoisted and may come later.
 */
const separator: MenuEntry = { kind: 'separator' }

/**
 * Every menu built shares these objects, since the spread copies the list and not the menus in it.
 * Changing one in place would change it for all later builds.
 */
const standardMenus: Menu[] = [
  { text: 'File', entries: [standard('close'), standard('quit')] },
  {
    text: 'Edit',
    entries: [
      ...(['undo', 'redo'] as const).map(standard),
      separator,
      ...(['cut', 'copy', 'paste', 'selectAll'] as const).map(standard),
    ],
  },
  {
    text: 'View',
    entries: [
      standard('reload'),
      separator,
      ...(['actualSize', 'zoomIn', 'zoomOut'] as const).map(standard),
      separator,
      standard('fullScreen'),
    ],
  },
  { text: 'Window', entries: [standard('minimize')] },
]

/**
 * Takes one parameter, so it can be handed to map directly: the index and array that map also
 * passes are ignored.
 */
function standard(action: StandardMenuAction): MenuEntry {
  return { kind: 'standard', action }
}

function action(text: string, action: () => void): MenuEntry {
  return { kind: 'action', text, action }
}
