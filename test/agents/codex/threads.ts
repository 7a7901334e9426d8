import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A conversation as the agent keeps it. */
export interface Thread {
  id: string
  model: string
  folder: string
  instructions: string
  tools: string[]
  /** Forgotten with the process. */
  isEphemeral: boolean
  totals: { inputTokens: number; outputTokens: number }
  turns: number
}

export function readThread(id: string): Thread | undefined {
  const file = threadFile(id)
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
}

export function saveThread(thread: Thread) {
  if (thread.isEphemeral) return
  const file = threadFile(thread.id)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(thread))
}

function threadFile(id: string) {
  const home = process.env.CODEX_HOME
  // Without it, the threads of a real agent would lie in the home folder.
  if (!home) throw new Error('CODEX_HOME is not set')
  return join(home, 'threads', `${id}.json`)
}
