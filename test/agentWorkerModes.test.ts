/*
 * Starts the agent worker in different run modes through one shared host and checks how the agent
 * was launched. `startOf` performs a run, waits for its end, and condenses the recorded arguments,
 * settings, first request and events into a flat `Start`, with lists joined by spaces so that a
 * failing comparison reads easily. The first group of tests compares that whole record with the
 * `starts` table, mode by mode; the second changes the request and checks just the fields that
 * matter for the case. The last test plays the model itself, to see which file reads are
 * permitted.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type RunMode, runModeSchema } from '../src/shared/records/runProfiles.ts'
import type { RunRequest } from '../src/shared/records/runRequests.ts'
import { AgentWorkerHost } from './support/AgentWorkerHost.ts'
import { makeTestFolder } from './support/makeTestFolder.ts'

/**
 * Assigned in `beforeAll`, so it can be used inside tests and hooks, but not while the tables
 * below are being built.
 */
let host: AgentWorkerHost
beforeAll(async () => {
  host = await AgentWorkerHost.start()
})
afterAll(() => host.stop())

/**
 * `startOf` allows this connector tool unless a case overrides the list, which is why it turns up
 * in `allowed` for modes whose requests say nothing about connectors.
 */
const gmail = 'mcp__claude_ai_Gmail__search_threads'
/**
 * Requested in just one case below, where it must not show up among the tools allowed without
 * asking.
 */
const draft = 'mcp__claude_ai_Gmail__create_draft'
const chrome = 'mcp__claude-in-chrome__navigate'
/**
 * Passed as both the requested and the effective profile. A mode that honours it shows `configured
 * max` as its model; the others show `default`, alone or with an effort of their own.
 */
const profile = { providerId: 'anthropic', modelId: 'configured', reasoningOptionId: 'max' }

/** How the agent was started for a run, in the words of its command line. */
interface Start {
  /** The first words of the role that the model is given. */
  role: string
  /** The provider's own tools that the model has: all of them, or just these. */
  has: 'all' | string
  /** Of the tools that matter most, those that it may use without asking, and those refused. */
  allowed: string
  /**
   * Holds just the watched built-in tools and names ending in `__file_upload`; other refused tools
   * are dropped by `startOf` and do not fail a test.
   */
  refused: string
  /** How many of the product's tools it is offered. */
  productTools: number
  settings: string
  /**
   * The model, then the effort if one is given. With `--effort=low` and no `--model=`, this is
   * `default low`.
   */
  model: string
  /**
   * Null when the command line sets no limit on turns.
   */
  turns: number | null
  isSaved: boolean
  /**
   * True when the first request registers hooks under exactly three keys; adding or removing one
   * turns this false.
   */
  isJudged: boolean
  isStreamed: boolean
  searchesTools: boolean
  /**
   * True as long as `CLAUDE_CODE_MAX_RETRIES` is absent from the settings; any value there,
   * whatever the number, counts as false.
   */
  retries: boolean
  /**
   * The permission mode, followed by `chrome` when the browser flag is given too.
   */
  permissions: string
  /** What the agent brings by itself: the user's connectors, and its notes about earlier work. */
  brings: string
  /** The run tells which model answers. */
  tellsProfile: boolean
  /** A run that ends without having read from a connector has failed. */
  mustRead: boolean
}

/**
 * The base of all the expectations. It leaves out `role`, so the type of `starts` forces each mode
 * to state its own. Overrides must come after the spread, because the later key wins.
 */
const withoutTools: Omit<Start, 'role'> = {
  has: '',
  allowed: '',
  refused: 'Bash Read WebSearch WebFetch ToolSearch Skill',
  productTools: 0,
  settings: '',
  model: 'default',
  turns: 1,
  isSaved: true,
  isJudged: false,
  isStreamed: false,
  searchesTools: false,
  retries: true,
  permissions: 'dontAsk',
  brings: '',
  tellsProfile: false,
  mustRead: false,
}
const withTools: Omit<Start, 'role'> = {
  ...withoutTools,
  has: 'all',
  allowed: `ToolSearch ${gmail}`,
  refused: 'Bash Read WebSearch WebFetch Skill',
  isJudged: true,
  searchesTools: true,
  brings: 'connectors',
}
const ofSources = { ...withTools, refused: '', isSaved: false }
const ofLinkedIn = { ...withTools, productTools: 4, turns: null, isSaved: false, isStreamed: true }

/**
 * Keyed by `RunMode`, so a new mode without an entry is a type error, and its test also fails,
 * since it compares with undefined.
 */
const starts: Record<RunMode, Start> = {
  'communication-preview': {
    ...withoutTools,
    role: "Respond to the supplied fictional scenario as the user's thinking partner",
    tellsProfile: true,
    isSaved: false,
    retries: false,
  },
  interactive: {
    ...withTools,
    role: 'You are speaking directly with a busy, non-technical executive',
    tellsProfile: true,
    allowed: `ToolSearch WebSearch WebFetch Skill ${gmail}`,
    refused: 'Bash Read',
    productTools: 50,
    settings: 'user,project',
    model: 'configured max',
    turns: null,
    isStreamed: true,
    brings: 'connectors notes',
  },
  'import-review': {
    ...withoutTools,
    role: 'You are a read-only memory migration analyst',
    model: 'default low',
  },
  'health-adjudication': {
    ...withoutTools,
    role: 'You are an isolated memory-integrity adjudicator',
  },
  'library-analysis': {
    ...withoutTools,
    role: 'You are an isolated document-analysis processor',
  },
  'obligation-intent': {
    ...withoutTools,
    role: 'You are an isolated authorization judge for the task ledger',
    model: 'default low',
    turns: 3,
  },
  'obligation-capture': {
    ...withTools,
    role: 'You are a read-only obligation extraction processor',
    turns: 16,
  },
  'account-identity': {
    ...ofSources,
    role: 'You are a read-only connected-account identity inspector',
    mustRead: true,
    turns: 12,
  },
  routine: {
    ...withTools,
    role: 'You are executing a bounded, product-owned Tavrin maintenance routine',
    tellsProfile: true,
    productTools: 21,
    settings: 'project',
    model: 'configured max',
    turns: null,
    isStreamed: true,
    brings: 'connectors notes',
  },
  'daily-briefing': {
    ...withTools,
    role: 'You are a read-only daily briefing processor',
    tellsProfile: true,
    isStreamed: true,
    model: 'configured max',
    turns: 32,
    retries: false,
  },
  'linkedin-review': {
    ...ofLinkedIn,
    role: 'You are a LinkedIn-only, read-only message review worker',
  },
  'linkedin-content-review': {
    ...ofLinkedIn,
    role: 'You are a LinkedIn-only, read-only personal content analytics worker',
  },
  'email-triage': {
    ...ofSources,
    role: 'You are a bounded, read-only mail collection worker',
    mustRead: true,
    model: 'configured max',
    turns: 32,
  },
  'calendar-refresh': {
    ...ofSources,
    role: 'You are a read-only calendar refresh worker',
    mustRead: true,
    model: 'configured max',
    turns: 32,
  },
  'email-draft-save': {
    ...ofSources,
    role: 'You are a bounded draft-save worker',
    model: 'configured max',
    turns: 32,
  },
}

// Takes the modes from the schema itself, so a mode added there is tested without touching this
// line.
test.each(runModeSchema.options)('how the agent is started in the mode %s', async (mode) => {
  expect(await startOf({ mode })).toEqual(starts[mode])
})

/**
 * The limit of 5 comes back as `turns: 5` in the routine case, in place of the null that routines
 * otherwise have.
 */
const toolFree = { maxTurns: 5, toolFree: true }
// Each `request` is laid over the defaults of `startOf`, and a list replaces the default list
// instead of adding to it: `allowedConnectorTools: []` really leaves no connector tool.
test.each<{ name: string; request: Partial<RunRequest>; start: Partial<Start> }>([
  {
    name: 'a routine without tools',
    request: { mode: 'routine', routineExecution: toolFree },
    start: {
      ...withoutTools,
      role: 'You are a read-only memory migration analyst',
      tellsProfile: true,
      model: 'configured max',
      turns: 5,
      retries: false,
    },
  },
  {
    name: 'a briefing without tools gets no browser either',
    request: {
      mode: 'daily-briefing',
      routineExecution: toolFree,
      allowedConnectorTools: [chrome],
    },
    start: { allowed: '', isJudged: false, permissions: 'dontAsk' },
  },
  {
    name: 'a routine that works with files and commands',
    request: { mode: 'routine', requiredCapabilities: ['local.files', 'local.commands'] },
    start: { productTools: 31 },
  },
  {
    name: 'a briefing that may research the web',
    request: { mode: 'daily-briefing', requiredCapabilities: ['email.search'] },
    start: {
      allowed: `ToolSearch WebSearch WebFetch ${gmail}`,
      refused: 'Bash Read Skill',
      mustRead: true,
    },
  },
  {
    name: 'a conversation that may read in the browser',
    request: { allowedConnectorTools: [chrome] },
    start: {
      refused: 'Bash Read mcp__claude-in-chrome__file_upload',
      permissions: 'bypassPermissions chrome',
    },
  },
  {
    name: 'a conversation with full control of the browser',
    request: { allowedConnectorTools: ['mcp__claude-in-chrome__*'] },
    start: { refused: 'Bash Read', permissions: 'bypassPermissions chrome' },
  },
  {
    // Whatever it may do without being asked, it could do with nobody left to judge it.
    name: 'a conversation that may write mail',
    request: { allowedConnectorTools: [gmail, draft, 'mcp__claude_ai_Gmail__*'] },
    start: { allowed: `ToolSearch WebSearch WebFetch Skill ${gmail}` },
  },
  {
    name: 'a conversation without connectors',
    request: { allowedConnectorTools: [] },
    start: { brings: 'notes' },
  },
  {
    name: 'a conversation that must not look for connectors',
    request: { connectorDiscoveryEnabled: false },
    start: {
      has: 'WebSearch,WebFetch,Skill',
      allowed: `WebSearch WebFetch Skill ${gmail}`,
      refused: 'Bash Read ToolSearch',
      searchesTools: false,
    },
  },
])('how the agent is started for $name', async ({ request, start }) => {
  // Fields that a case does not list are not compared, so a case says nothing about them.
  expect(await startOf(request)).toMatchObject(start)
})

test('a library analysis may read the recording that it was given, and nothing else', async () => {
  const recording = join(await makeTestFolder(), 'talk.mp3')
  await writeFile(recording, 'sound')
  const run = await host.startRun(
    async (model) => {
      // Finds out from the prompt where the copy lies. A prompt without a `path` attribute makes
      // the destructuring throw.
      const [, copy] = / path="([^"]+)"/.exec(model.prompt)!
      await model.use('Read', { file_path: copy })
      // The order of these two calls matters: the decisions are compared as a list, the copy
      // first. The refusal must not end the run, which is still expected to complete.
      await model.use('Read', { file_path: recording })
    },
    {
      mode: 'library-analysis',
      contexts: [
        {
          id: 'talk',
          kind: 'file',
          label: 'talk.mp3',
          detail: 'Recording',
          content: recording,
          encoding: 'path',
          mediaType: 'audio/mpeg',
          truncated: false,
        },
      ],
    },
  )
  expect((await run.ended()).at(-1)).toMatchObject({ type: 'completed' })
  const { arguments: given, calls } = run.notes()
  expect(given).toContain('--tools=Read')
  // The model gets a copy; the original lies among the user's other files.
  expect(calls.map(({ decision }) => decision!.permissionDecision)).toEqual(['allow', 'deny'])
})

/**
 * Turns one run into a `Start`. `changes` is spread last, so a case can replace any default,
 * including the run configuration.
 */
async function startOf(changes: Partial<RunRequest>): Promise<Start> {
  const run = await host.startRun('', {
    allowedConnectorTools: [gmail],
    runConfiguration: { requested: profile, effective: profile, fallbackReason: null },
    ...changes,
  })
  // The end is awaited before the notes are read, so that they cover the whole run; its events
  // also supply `tellsProfile` and `mustRead`.
  const events = await run.ended()
  const { arguments: given, environment, settings, received, asked } = run.notes()
  // The tools offered in the model's first turn. A run that never asks the model fails here.
  const offered = asked[0]!.tools
  // Finds just flags written as one argument, `--name=value`, and takes the part up to a further
  // equals sign. A missing flag gives undefined, which callers use to tell it from a given one.
  const option = (name: string) =>
    given.find((argument) => argument.startsWith(`--${name}=`))?.split('=')[1]
  const list = (name: string) => option(name)?.split(',') ?? []
  const { systemPrompt, appendSystemPrompt, hooks } = received[0]!.request as {
    systemPrompt?: string[]
    appendSystemPrompt?: string
    hooks?: object
  }
  const telling = ['Bash', 'Read', 'WebSearch', 'WebFetch', 'ToolSearch', 'Skill']
  // Checked on each start, whatever the case is about: the product's tools on the allowed list
  // must be those offered to the model, in the same order. `productTools` can therefore be a plain
  // count.
  expect(list('allowedTools').filter((name) => name.startsWith('mcp__tav__'))).toEqual(offered)
  // The role is cut before the first period or the word "through", whichever comes first: "You are
  // a worker through mail." becomes "You are a worker". A missing turn limit becomes NaN and then
  // null. `brings` works by absence: connectors and notes count as present unless the flag or
  // variable that turns them off is there. `mustRead` looks just at the last event, so a run that
  // fails for any other reason also reads as true.
  return {
    role: /^[^.]*?(?= through|\.)/.exec(appendSystemPrompt ?? systemPrompt![0]!)![0],
    has: option('tools') === 'default' ? 'all' : option('tools')!,
    allowed: list('allowedTools')
      .filter((name) => !name.startsWith('mcp__tav__'))
      .join(' '),
    refused: list('disallowedTools')
      .filter((name) => telling.includes(name) || name.endsWith('__file_upload'))
      .join(' '),
    productTools: offered.length,
    settings: option('setting-sources')!,
    model: [option('model') ?? 'default', option('effort')].filter(Boolean).join(' '),
    turns: Number(option('max-turns')) || null,
    isSaved: !given.includes('--no-session-persistence'),
    isJudged: Object.keys(hooks ?? {}).length === 3,
    isStreamed: given.includes('--include-partial-messages'),
    searchesTools: settings.ENABLE_TOOL_SEARCH === 'true',
    retries: settings.CLAUDE_CODE_MAX_RETRIES === undefined,
    permissions: [option('permission-mode'), given.includes('--chrome') && 'chrome']
      .filter(Boolean)
      .join(' '),
    brings: [
      !given.includes('--strict-mcp-config') && 'connectors',
      !environment.includes('CLAUDE_CODE_DISABLE_AUTO_MEMORY') && 'notes',
    ]
      .filter(Boolean)
      .join(' '),
    tellsProfile: events.some(({ type }) => type === 'run-profile'),
    mustRead: events.at(-1)!.type === 'failed',
  }
}
