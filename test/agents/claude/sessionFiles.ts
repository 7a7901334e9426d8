import { appendFileSync, existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Where the agent keeps a session of this folder, and where its SDK looks for it. Without the
 * variable it would be the home folder, where the sessions of a real agent lie: then it is the world.
 */
function sessionFile(worldFolder: string, sessionId: string) {
  const root = process.env.CLAUDE_CONFIG_DIR ?? join(worldFolder, 'claude-config')
  const project = process.cwd().replace(/[^a-zA-Z0-9]/g, '-')
  return join(root, 'projects', project, `${sessionId}.jsonl`)
}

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
