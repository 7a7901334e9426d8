/*
 * Decides from the arguments what one start of the agent does: a command of one or two words runs
 * by itself, `stream-json` anywhere among them opens a session, and the rest is an error with exit
 * code 1.
 */
import { ClaudeSession } from './claude/ClaudeSession.ts'
import { logIn, logOut, tellConnectors, tellSignIn, tellVersion } from './claude/commands.ts'
import { Start } from './Start.ts'

/** Stands for the Claude command-line agent. */
const start = new Start('claude')
const [first = '', second] = start.arguments
const commands: Record<string, (start: Start) => unknown> = {
  '--version': tellVersion,
  'auth status': tellSignIn,
  'auth login': logIn,
  'auth logout': logOut,
  'mcp list': tellConnectors,
}
const command = commands[first] ?? commands[`${first} ${second}`]
if (command) await command(start)
else if (start.arguments.includes('stream-json')) new ClaudeSession(start).listen()
else {
  console.error(`error: unknown command '${first}'`)
  process.exitCode = 1
}
