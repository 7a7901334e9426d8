import { readFile, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '../../shared/node/storage/isPathInside.ts'

const notice =
  /^Error: result \([\d,]+ characters(?: across [\d,]+ lines?)?\) exceeds maximum allowed tokens\.\s+Output has been saved to ([^\r\n]+\.txt)\.?(?:[\r\n]|$)/

interface Options {
  allowedProjectRoots?: readonly string[]
  maximumBytes?: number
}

/**
 * The agent program saves a result that is too large for the model to a file and tells the model
 * where. The model may not read there, so that the result itself takes the place of the notice.
 */
export async function readOffloadedToolResult(
  output: unknown,
  {
    allowedProjectRoots = [join(agentFolder(), 'projects')],
    maximumBytes = 2_097_152,
  }: Options = {},
): Promise<{ output: unknown; offloaded: boolean; error: string | null }> {
  const path = typeof output === 'string' ? notice.exec(output)?.[1] : undefined
  if (!path) return { output, offloaded: false, error: null }
  try {
    const text = await readSavedResult(path, allowedProjectRoots, maximumBytes)
    return { output: text, offloaded: true, error: null }
  } catch {
    return { output, offloaded: false, error: 'The oversized connector result is unavailable.' }
  }
}

/** Where the agent program keeps its files; the user may have chosen another place. */
function agentFolder() {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
}

/** The notice is a connector's text, which may lie: only the program's own result files count. */
async function readSavedResult(path: string, roots: readonly string[], maximumBytes: number) {
  const file = await realpath(path)
  const realRoots = await Promise.all(roots.map((root) => realpath(root).catch(() => null)))
  const status = await stat(file)
  if (
    basename(dirname(file)) !== 'tool-results' ||
    !realRoots.some((root) => root !== null && isPathInside(root, file)) ||
    !status.isFile() ||
    status.size === 0 ||
    status.size > maximumBytes
  ) {
    throw new Error('Not a saved tool result')
  }
  return readFile(file, 'utf8')
}
