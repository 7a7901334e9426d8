import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { ProgramIdentity } from '../ProgramIdentity.ts'
import type { AgentCommandResult } from '../runAgentCommand.ts'

/** Whoever looks more than once keeps it, so that a program that is known needn't start again. */
export const codexIdentity = () => new ProgramIdentity({ timeoutMs: 5000, maximumBytes: 16_000 })

/** Finds the user's Codex program: the configured one and no other, else the first that answers. */
export async function discoverCodexExecutable(
  configuredPath: string | null,
  identity = codexIdentity(),
): Promise<RuntimeHealth> {
  const checkedAt = new Date().toISOString()
  let silent: string | undefined
  for (const executablePath of configuredPath ? [configuredPath] : candidatePaths()) {
    const answer = await identity.ask(executablePath)
    const version = answer && readVersion(answer)
    // It is there, but slow or broken: to install it once more would help nobody.
    if (answer?.failure && answer.failure.code !== 'not-found') silent ??= executablePath
    if (!version) continue
    const message = 'Codex is installed.'
    return { status: 'healthy', code: 'ready', message, executablePath, version, checkedAt }
  }
  if (silent) {
    return {
      status: 'unavailable',
      code: 'provider',
      message: `Codex could not be checked: ${silent}`,
      executablePath: silent,
      version: null,
      checkedAt,
    }
  }
  return {
    status: 'unavailable',
    code: 'missing-executable',
    message: 'Install Codex to use your ChatGPT subscription.',
    executablePath: null,
    version: null,
    checkedAt,
  }
}

function readVersion({ stdout, stderr, failure }: AgentCommandResult) {
  const output = `${stdout}\n${stderr}`
  if (failure || !/codex/i.test(output)) return undefined
  return /\b\d+\.\d+\.\d+\b/.exec(output)?.[0]
}

function candidatePaths() {
  const isWindows = process.platform === 'win32'
  const name = isWindows ? 'codex.exe' : 'codex'
  const searched = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return new Set([
    ...searched.map((folder) => join(folder, name)),
    join(homedir(), '.local/bin', name),
    ...(isWindows ? vendorExecutables(searched) : []),
    ...(process.platform === 'darwin' ? macPaths : []),
  ])
}

const macPaths = [
  '/opt/homebrew/bin/codex',
  '/usr/local/bin/codex',
  '/Applications/Codex.app/Contents/Resources/codex',
]

/** On Windows npm puts a script on the search path; the program itself lies deep in its package. */
function vendorExecutables(searched: readonly string[]) {
  const { APPDATA } = process.env
  const roots = [...searched, ...(APPDATA ? [join(APPDATA, 'npm')] : [])]
  const architectures = process.arch === 'arm64' ? ['arm64', 'x64'] : ['x64', 'arm64']
  return architectures.flatMap((architecture) => {
    const target = `${architecture === 'arm64' ? 'aarch64' : 'x86_64'}-pc-windows-msvc`
    const ownPackage = `@openai/codex-win32-${architecture}`
    const packages = [ownPackage, `@openai/codex/node_modules/${ownPackage}`, '@openai/codex']
    return roots.flatMap((root) =>
      packages.flatMap((name) =>
        ['bin', 'codex'].map((folder) =>
          join(root, 'node_modules', name, 'vendor', target, folder, 'codex.exe'),
        ),
      ),
    )
  })
}
