import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { defaultSettings } from '../../src/main/settings/appSettings.ts'

/** The programs that play the AI agents, and what they want in the environment. */
export interface ChosenAgents {
  claude: string
  codex: string
  environment?: NodeJS.ProcessEnv
}

interface Options {
  home?: string
  /** Without them, there is no agent. */
  agents?: ChosenAgents
}

/**
 * Comes before every start of the application by a test, a benchmark or a trial, and answers its
 * environment. Otherwise the application would find this computer's own AI agents, their sessions
 * and the settings of an installed Tavrin.
 */
export function prepareStart(
  userData: string,
  { home = userData, agents }: Options = {},
): NodeJS.ProcessEnv {
  chooseAgents(userData, agents)
  return {
    ...process.env,
    // Reading many certificates takes every start of Node.js 55 ms, and nothing is asked of the network.
    NODE_EXTRA_CA_CERTS: undefined,
    HOME: home,
    XDG_CONFIG_HOME: join(home, '.config'),
    ...sessionFolders(home),
    ...agents?.environment,
  }
}

/** Where the application looks for what the agents have kept. */
export function sessionFolders(home: string) {
  return {
    CLAUDE_CONFIG_DIR: join(home, '.claude'),
    CODEX_HOME: join(home, '.codex'),
    TAV_CODEX_IMPORT_ROOT: join(home, '.codex'),
    TAV_CLAUDE_CODE_PROJECTS_ROOT: join(home, '.claude/projects'),
    TAV_CLAUDE_CODE_METADATA_PATH: join(home, '.claude.json'),
    TAV_CLAUDE_DESKTOP_SESSIONS_ROOT: join(home, '.claude-desktop'),
  }
}

/** A path in the settings is the only one that is tried, even when nothing is there. */
function chooseAgents(userData: string, agents?: ChosenAgents) {
  const file = join(userData, 'settings.json')
  const stored = existsSync(file) ? readSettings(file) : defaultSettings()
  // Without readable settings the application does not start.
  if (!stored) return
  const nothing = join(userData, 'no-agent')
  const claude = agents?.claude ?? stored.claudeExecutablePath ?? nothing
  const codex = agents?.codex ?? stored.runtimeExecutablePaths?.openai ?? nothing
  const paths = {
    claudeExecutablePath: claude,
    runtimeExecutablePaths: { anthropic: claude, openai: codex },
  }
  const text = JSON.stringify({ ...stored, ...paths })
  // An application that already runs there is the only writer of its settings.
  if (text === JSON.stringify(stored)) return
  mkdirSync(userData, { recursive: true })
  writeFileSync(file, text)
}

function readSettings(file: string) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return undefined
  }
}
