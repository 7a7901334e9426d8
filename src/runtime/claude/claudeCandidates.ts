import {
  type ClaudeDiscoveryEnvironment,
  listClaudeDesktopDataFolders,
  listFolders,
  pathRules,
} from './claudeFolders.ts'

/** A folder with a program for each version, the newest first. */
interface VersionedInstall {
  root: string
  programs: string[]
}

/** The programs that may be Claude Code, in the order in which to try them. */
export async function claudeCandidates(
  configuredPath: string | null,
  environment: ClaudeDiscoveryEnvironment,
) {
  const { resolve, relative, sep, basename } = pathRules(environment)
  const [managed, nvm] = await Promise.all([
    listDesktopManagedInstalls(environment),
    listNvmInstall(environment),
  ])
  if (configuredPath === null) {
    return unique(
      [
        ...managed.flatMap(({ programs }) => programs),
        ...searchedPrograms(environment),
        ...nvm.programs,
        ...sharedPrograms(environment),
      ],
      environment,
    )
  }
  const chosen = resolve(configuredPath)
  // An update puts the next version beside the one that the user has chosen. A program of another name
  // is the user's own, such as one that works for another account.
  const isClaude = basename(chosen).toLowerCase() === programName(environment)
  const install = [...managed, nvm].find(
    ({ root }) => isClaude && isVersion(relative(root, chosen).split(sep)[0]!),
  )
  return unique([...(install?.programs ?? []), chosen], environment)
}

/** Claude's desktop application brings a program of its own, and keeps the versions before it. */
async function listDesktopManagedInstalls(
  environment: ClaudeDiscoveryEnvironment,
): Promise<VersionedInstall[]> {
  const { join } = pathRules(environment)
  const names =
    environment.platform === 'win32'
      ? ['claude.exe', 'claude/claude.exe']
      : ['claude.app/Contents/MacOS/claude']
  const programsIn = async (version: string) => {
    // Some versions lie a folder deeper.
    const folders = ['', ...(await listFolders(version)).slice(0, 32)]
    return folders.flatMap((folder) => names.map((name) => join(version, folder, name)))
  }
  const dataFolders = await listClaudeDesktopDataFolders(environment)
  return Promise.all(
    dataFolders.map(async (folder) => {
      const root = join(folder, 'claude-code')
      const versions = await listVersions(root, environment)
      return { root, programs: (await Promise.all(versions.map(programsIn))).flat() }
    }),
  )
}

async function listNvmInstall(environment: ClaudeDiscoveryEnvironment): Promise<VersionedInstall> {
  const { join } = pathRules(environment)
  const root = join(environment.home, '.nvm/versions/node')
  const versions = await listVersions(root, environment)
  return { root, programs: versions.map((version) => join(version, 'bin/claude')) }
}

async function listVersions(root: string, environment: ClaudeDiscoveryEnvironment) {
  const { join } = pathRules(environment)
  const versions = (await listFolders(root)).filter(isVersion)
  return versions
    .sort((a, b) => byNumber.compare(b, a))
    .slice(0, 64)
    .map((version) => join(root, version))
}

const byNumber = new Intl.Collator('en', { numeric: true, sensitivity: 'base' })

function isVersion(name: string) {
  return /^v?\d+(\.\d+){0,3}([-+].*)?$/.test(name)
}

/** Where installers and version managers of this user put programs. */
function searchedPrograms(environment: ClaudeDiscoveryEnvironment) {
  const { home, searchPath, platform } = environment
  const { delimiter, join } = pathRules(environment)
  const searched = searchPath.split(delimiter).map((folder) => folder.replace(/^"|"$/g, ''))
  const ofUser = platform === 'win32' ? ['.local/bin'] : userFolders
  const folders = [...searched.filter(Boolean), ...ofUser.map((folder) => join(home, folder))]
  return folders.map((folder) => join(folder, programName(environment)))
}

function programName({ platform }: ClaudeDiscoveryEnvironment) {
  return platform === 'win32' ? 'claude.exe' : 'claude'
}

const userFolders = [
  '.local/bin',
  '.volta/bin',
  '.asdf/shims',
  '.nodenv/shims',
  '.local/share/mise/shims',
]

function sharedPrograms({ platform, home }: ClaudeDiscoveryEnvironment) {
  const folders: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: [`${home}/Library/pnpm`, '/opt/homebrew/bin', '/usr/local/bin'],
    linux: ['/home/linuxbrew/.linuxbrew/bin', '/usr/local/bin'],
  }
  return (folders[platform] ?? []).map((folder) => `${folder}/claude`)
}

/** Windows doesn't tell letters from capitals. */
function unique(programs: string[], environment: ClaudeDiscoveryEnvironment) {
  const { resolve } = pathRules(environment)
  const found = new Map<string, string>()
  for (const program of programs.map((path) => resolve(path))) {
    const key = environment.platform === 'win32' ? program.toLowerCase() : program
    if (!found.has(key)) found.set(key, program)
  }
  return [...found.values()]
}
