/*
 * Finds the contract entry of a channel by its name and imports only the modules that may hold it.
 * The name is first turned into a key of `families`, whose function starts the imports; the loaded
 * tables are then searched for the full name. A name that isn't found gives undefined, while a
 * failed import rejects.
 */
import type { ChannelContract } from './ChannelContract.ts'

/**
 * One entry of the contract, with no more than its family loaded: building the records of all
 * families would hold up every page of the window.
 */
export async function loadChannel(
  channel: string,
): Promise<(typeof ChannelContract)[keyof typeof ChannelContract] | undefined> {
  // The full name goes first: `settings.get` is a key itself and loads the start channels, while
  // another `settings.` name is cut to `settings`. Splitting gives at least one part, even for an
  // empty name.
  const family = Object.hasOwn(families, channel) ? channel : channel.split('.', 1)[0]!
  // Own keys only: with `in`, a name such as `toString` would find an inherited function.
  if (!Object.hasOwn(families, family)) return undefined
  const modules = await Promise.all(families[family as keyof typeof families]())
  // Each export of a module is searched as a table, whatever its name.
  const tables: object[] = modules.flatMap((module) => Object.values(module))
  return tables.map((table) => Object.getOwnPropertyDescriptor(table, channel)?.value).find(Boolean)
}

/**
 * A function, so that the import begins only when a channel asks for it.
 */
const start = () => [import('./startChannels.ts')]

/** By the first word of their channels, but for those with which each page starts. */
const families = {
  'app.windowForeground.changed': start,
  'diagnostics.changed': start,
  'settings.background.changed': start,
  'settings.get': start,
  'workspace.current': start,
  announcements: () => [import('./announcementChannels.ts')],
  app: () => [import('./applicationChannels.ts')],
  backup: () => [import('./backupChannels.ts')],
  briefing: () => [import('./briefingChannels.ts')],
  calendar: () => [import('./calendarChannels.ts')],
  connectors: () => [import('./connectorChannels.ts')],
  conversation: () => [import('./conversationContextChannels.ts')],
  dashboard: () => [import('./dashboardChannels.ts')],
  diagnostics: () => [import('./diagnosticsChannels.ts')],
  dictation: () => [import('./dictationChannels.ts')],
  email: () => [import('./emailChannels.ts')],
  external: () => [import('./externalChannels.ts')],
  feedback: () => [import('./feedbackChannels.ts')],
  health: () => [import('./healthChannels.ts')],
  legal: () => [import('./legalChannels.ts')],
  library: () => [import('./libraryChannels.ts')],
  linkedin: () => [import('./linkedInChannels.ts')],
  memory: () => [import('./memoryChannels.ts')],
  obligations: () => [import('./obligationChannels.ts')],
  policy: () => [import('./policyChannels.ts')],
  reporting: () => [import('./reportingChannels.ts')],
  routines: () => [import('./routineChannels.ts')],
  // A runtime channel loads all four modules. If two of them had the same channel, the one listed
  // first would win.
  runtime: () => [
    import('./runtimeChannels.ts'),
    import('./runtimeSetupChannels.ts'),
    import('./conversationChannels.ts'),
    import('./conversationImportChannels.ts'),
  ],
  settings: () => [import('./settingsChannels.ts')],
  setup: () => [import('./setupChannels.ts')],
  'value-metrics': () => [import('./valueMetricChannels.ts')],
  workingPicture: () => [import('./workingPictureChannels.ts')],
  workspace: () => [import('./workspaceChannels.ts')],
}
