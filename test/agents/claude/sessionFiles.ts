import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Where the agent keeps a session of this folder, and where its SDK looks for it. Without the
 * variable it would be the home folder, where the sessions of a real agent lie: then it is the world.
 */
function sessionPath(worldFolder: string, sessionId: string) {
  const root = process.env.CLAUDE_CONFIG_DIR ?? join(worldFolder, 'claude-config')
  const project = process.cwd().replace(/[^a-zA-Z0-9]/g, '-')
  return join(root, 'projects', project, sessionId)
}

const sessionFile = (...session: Parameters<typeof sessionPath>) =>
  `${sessionPath(...session)}.jsonl`

export function sessionExists(worldFolder: string, sessionId: string) {
  return existsSync(sessionFile(worldFolder, sessionId))
}

export function saveMessage(
  worldFolder: string,
  sessionId: string,
  type: 'user' | 'assistant',
  content: unknown,
) {
  const file = sessionFile(worldFolder, sessionId)
  mkdirSync(dirname(file), { recursive: true })
  const line = {
    type,
    message: { role: type, content },
    uuid: crypto.randomUUID(),
    sessionId,
    cwd: process.cwd(),
    timestamp: new Date().toISOString(),
  }
  appendFileSync(file, `${JSON.stringify(line)}\n`)
}

export function saveToolResult(worldFolder: string, sessionId: string, text: string) {
  const folder = join(sessionPath(worldFolder, sessionId), 'tool-results')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, `${crypto.randomUUID()}.txt`)
  writeFileSync(file, text)
  return file
}
