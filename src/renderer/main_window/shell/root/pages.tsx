/*
 * Holds the one table of pages that the rest of the shell reads. `RouteStage` makes a route of
 * each row, `pageLinks` picks the rows of one navigation, and `resolveRoutePage` takes the section
 * and title from it. Some pages are imported directly, while others give `loadLate` a dynamic
 * import and a waiting text, so that this module doesn't pull in their code statically. The order
 * of the rows is the order of the links.
 */
import {
  Activity,
  BookOpen,
  FileInput,
  Flag,
  HeartPulse,
  LayoutGrid,
  List,
  ListChecks,
  type LucideIcon,
  MessagesSquare,
  Milestone,
  Settings,
  Sun,
  Timer,
  Waypoints,
} from 'lucide-react'
import type { ComponentType } from 'react'
import { TodayPage } from '../../today/TodayPage.tsx'
import { loadLate } from '../elements/loadLate.tsx'
import { Redirect } from '../elements/Redirect.tsx'
import { MemoryBrowsePage } from '../memory/MemoryBrowsePage.tsx'
import { MemoryExplorerLoader } from '../memory/MemoryExplorerLoader.tsx'
import { MemoryOverviewPage } from '../memory/MemoryOverviewPage.tsx'
import { MemoryRouteRedirect } from '../memory/MemoryRouteRedirect.tsx'
import { ofWholeMemory } from '../memory/ofWholeMemory.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import type { AppearanceControls } from '../state/appearance.ts'
import type { LinkedPage } from '../state/LinkedPage.ts'

/**
 * A row is enough to give a page its route and its name. It appears in a navigation only if it
 * also has a `nav`.
 */
interface Page {
  /**
   * Has to be unique: it is the React key of the route and of the link, and `resolveRoutePage`
   * stops at the first row that matches.
   */
  path: string
  /**
   * More than a caption: `resolveRoutePage` compares it with 'Memory' to decide whether a page
   * stands under the memory's navigation. Renaming it in a row changes how that page is framed.
   */
  section: string
  title: string
  icon: LucideIcon
  /** The navigation that leads here: the rail, its foot, or the memory's own. */
  nav?: 'rail' | 'rail-foot' | 'memory' | 'memory-tools'
  /** What the navigation calls it, when that isn't its title. */
  label?: string
  /**
   * Each page is handed the appearance controls, whether it uses them or not. The wrappers in the
   * table are called once, when this module loads, so the component types stay the same between
   * renders.
   */
  Content: ComponentType<AppearanceControls>
}

/** Where the window begins. */
export const firstPath = AppRoutes.today
/**
 * `RouteStage` shows this for a path that no other route matches. `firstPath` therefore needs a
 * row of its own, or the redirect would end at the catch-all again.
 */
export const FirstPage = () => <Redirect to={firstPath} />

/** All that the window knows of its pages, each navigation in this order. */
export const pages: Page[] = [
  {
    path: AppRoutes.setup,
    section: 'Setup',
    title: 'Set up Tavrin',
    icon: Milestone,
    Content: loadLate(
      async () => (await import('../setup/sources/SetupSourcesScreen.tsx')).SetupPage,
      'Opening Setup…',
    ),
  },
  {
    path: AppRoutes.today,
    section: 'Command Center',
    title: 'Today',
    icon: Sun,
    nav: 'rail',
    Content: TodayPage,
  },
  {
    path: AppRoutes.timeReturned,
    section: 'Command Center',
    title: 'Time returned',
    icon: Timer,
    Content: loadLate(
      async () => (await import('../../today/value/TimeReturnedPage.tsx')).TimeReturnedPage,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.conversations,
    section: 'Tavrin',
    title: 'Conversations',
    icon: MessagesSquare,
    // The shell keeps this page, so that it is as it was when the user comes back.
    Content: () => null,
  },
  {
    path: AppRoutes.conversationImport,
    section: 'Tavrin',
    title: 'Import conversations',
    icon: MessagesSquare,
    Content: loadLate(
      async () =>
        (await import('../../conversations/import/ConversationImportPage.tsx'))
          .ConversationImportPage,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.work,
    section: 'Operations',
    title: 'Work',
    icon: ListChecks,
    nav: 'rail',
    Content: loadLate(
      async () => (await import('../../work/WorkPage.tsx')).WorkPage,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.memory,
    section: 'Memory',
    title: 'Explorer',
    icon: BookOpen,
    nav: 'rail',
    label: 'Memory',
    Content: MemoryRouteRedirect,
  },
  {
    path: AppRoutes.memoryExplorer,
    section: 'Memory',
    title: 'Explorer',
    icon: Waypoints,
    nav: 'memory',
    Content: ofWholeMemory(MemoryExplorerLoader),
  },
  {
    path: AppRoutes.memoryOverview,
    section: 'Memory',
    title: 'Overview',
    icon: LayoutGrid,
    nav: 'memory',
    Content: ofWholeMemory(MemoryOverviewPage),
  },
  {
    path: AppRoutes.memoryPriorities,
    section: 'Memory',
    title: 'Priorities',
    icon: Flag,
    nav: 'memory',
    Content: loadLate(
      async () => (await import('../../today/priorities/PrioritiesView.tsx')).PrioritiesView,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.memoryBrowse,
    section: 'Memory',
    title: 'Browse',
    icon: List,
    nav: 'memory',
    Content: ofWholeMemory(MemoryBrowsePage),
  },
  {
    path: AppRoutes.memoryImport,
    section: 'Memory',
    title: 'Import',
    icon: FileInput,
    nav: 'memory-tools',
    Content: loadLate(
      async () =>
        (await import('../../library-import/LibraryImportScreen.tsx')).LibraryImportScreen,
      'Opening import…',
    ),
  },
  {
    path: AppRoutes.memoryHealth,
    section: 'Memory',
    title: 'Health',
    icon: HeartPulse,
    nav: 'memory-tools',
    Content: loadLate(
      async () => (await import('../../memory-health/MemoryHealthPage.tsx')).MemoryHealthPage,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.activity,
    section: 'Operations',
    title: 'Activity',
    icon: Activity,
    nav: 'rail',
    Content: loadLate(
      async () => (await import('../../activity/ActivityPage.tsx')).ActivityPage,
      'Opening the page…',
    ),
  },
  {
    path: AppRoutes.settings,
    section: 'Application',
    title: 'Settings',
    icon: Settings,
    nav: 'rail-foot',
    Content: loadLate(
      async () => (await import('../settings/SettingsPage.tsx')).SettingsPage,
      'Opening the page…',
    ),
  },
]

/**
 * Filtering keeps the table's order, so 'rail' gives Today, Work, Memory and Activity. The default
 * makes the title the label where a row has none: the Memory row is titled Explorer but listed as
 * Memory, while Today keeps its title. Passing undefined would select the rows without a `nav`,
 * such as Setup.
 */
export const pageLinks = (place: Page['nav']): LinkedPage[] =>
  pages
    .filter(({ nav }) => nav === place)
    .map(({ path, title, label = title, icon }) => ({ path, label, icon }))

/** Stands in the rail only until the user has set Tavrin up. */
export const setupLink: LinkedPage = { path: AppRoutes.setup, label: 'Setup', icon: Milestone }
