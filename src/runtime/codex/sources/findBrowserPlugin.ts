/*
 * Finds out how to start the browser plugin kept in the user's Codex home. The search goes on only
 * if `config.toml` enables the plugin, then tries the version folders from newest to oldest until
 * `readLaunch` accepts one. That step checks the shape of the launch record and the presence of
 * its files, and then builds a reduced environment for the process. Callers get null for a
 * missing, disabled or damaged plugin alike, without a reason.
 */
import { access, readdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, isAbsolute, join } from 'node:path'
import { parse } from 'smol-toml'
import * as z from 'zod'
import { parseJson } from '../../../shared/parseJson.ts'

/** How the browser plugin is started. */
interface BrowserPluginLaunch {
  command: string
  args: string[]
  environment: NodeJS.ProcessEnv
}

const plugin = 'unified-computer-use'
const configurationSchema = z.object({
  plugins: z.record(z.string(), z.looseObject({ enabled: z.boolean().optional() })),
})
/**
 * Both the absolute path and the file name must fit. A relative path would depend on the directory
 * this process happens to run in.
 */
const programPath = (name: RegExp) =>
  z.string().refine((path) => isAbsolute(path) && name.test(basename(path)))
/**
 * The tuple allows exactly one argument, so a record with further arguments is refused and its
 * version passed over.
 */
const recordSchema = z.object({
  mcpServers: z.object({
    cua_repl: z.object({
      command: programPath(/^node(\.exe)?$/),
      args: z.tuple([programPath(/^cua-repl\.mjs$/)]),
      enabled: z.literal(true),
      env: z.looseObject({ CUA_REPL_NODE_REPL_PATH: z.string().min(1) }),
    }),
  }),
})

/** The plugin that the ChatGPT application has put into the user's Codex home; null without one. */
export async function findBrowserPlugin(): Promise<BrowserPluginLaunch | null> {
  // An empty `CODEX_HOME` falls back to `.codex` as well, which `??` would not do.
  const home = process.env.CODEX_HOME || join(homedir(), '.codex')
  try {
    const configuration = parse(await readFile(join(home, 'config.toml'), 'utf8'))
    const { plugins } = configurationSchema.parse(configuration)
    if (!plugins[`${plugin}@openai-bundled`]?.enabled) return null
    const folder = join(home, 'plugins/cache/openai-bundled', plugin)
    // Keeps dotted numbers such as `1.2.3`; names like `1.2.3-beta` or `7` are ignored.
    const versions = (await readdir(folder)).filter((name) => /^\d+(\.\d+)+$/.test(name))
    // Numeric comparison puts `1.10.0` before `1.9.0`; comparing them as plain text would put 9
    // above 10.
    const newestFirst = versions.sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    for (const version of newestFirst) {
      const launch = await readLaunch(join(folder, version, '.mcp.json'))
      if (launch) return launch
    }
  } catch {
    // Whatever is missing or damaged there: it is the other application's to mend.
  }
  return null
}

async function readLaunch(file: string) {
  // A failed read must not reject here: the caller's catch would end the whole search instead of
  // trying the next older version.
  const text = await readFile(file, 'utf8').catch(() => '')
  const record = recordSchema.safeParse(parseJson(text)).data?.mcpServers.cua_repl
  if (!record) return null
  const { command, args, env } = record
  // The program, its script and the path in the environment must all exist. One missing file makes
  // the version count as incomplete.
  const needed = [command, ...args, env.CUA_REPL_NODE_REPL_PATH]
  const isWhole = await Promise.all(needed.map((path) => access(path))).then(
    () => true,
    () => false,
  )
  return isWhole ? { command, args, environment: environmentFor(env) } : null
}

/** Nothing else of Tavrin's environment is the plugin's business. */
function environmentFor(own: Record<string, unknown>): NodeJS.ProcessEnv {
  return {
    ...pick(process.env, hostEnvironment),
    ...pick(own, ownEnvironment),
    CUA_REPL_ENABLED_SURFACES: 'browser',
    BROWSER_USE_AVAILABLE_BACKENDS: 'chrome',
    NODE_REPL_TRUSTED_SERVICES: JSON.stringify({ browser: '@oai/browser-desktop/service' }),
  }
}

/**
 * Leaves out names whose value is missing, empty or not a string: `{ PATH: '/bin', LANG: '' }`
 * gives only `PATH`.
 */
function pick(from: Record<string, unknown>, names: string) {
  const values = names.split(' ').map((name) => [name, from[name]] as const)
  return Object.fromEntries(
    values.filter((entry): entry is [string, string] => typeof entry[1] === 'string' && !!entry[1]),
  )
}

const hostEnvironment =
  'PATH HOME USER USERPROFILE APPDATA LOCALAPPDATA TEMP TMP TMPDIR SystemRoot SYSTEMROOT WINDIR LANG'
/**
 * `CODEX_HOME` is taken from the plugin's own record, so a value set only for this process is not
 * handed on.
 */
const ownEnvironment =
  'NODE_REPL_NATIVE_PIPE_CONNECT_TIMEOUT_MS NODE_REPL_NODE_MODULE_DIRS NODE_REPL_NODE_PATH NODE_REPL_TRUSTED_CODE_PATHS CODEX_HOME BROWSER_USE_TINYSKY_ENABLED BROWSER_USE_CODEX_APP_BUILD_FLAVOR BROWSER_USE_CODEX_APP_VERSION CODEX_CLI_PATH CUA_REPL_NODE_REPL_PATH'
