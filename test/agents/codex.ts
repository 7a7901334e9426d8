/*
 * Picks a mode from the first argument: print the world's version, serve requests until standard
 * input closes, or complain and leave exit code 2.
 */
import { AppServer } from './codex/AppServer.ts'
import { Start } from './Start.ts'

/** Stands for the Codex command-line agent. */
const start = new Start('codex')
const [command = ''] = start.arguments
if (command === '--version') {
  await start.runCommand('codex --version', () => ({
    output: `codex-cli ${start.world.read('codex').version}\n`,
  }))
} else if (command === 'app-server') {
  new AppServer(start).listen()
} else {
  console.error(`error: unrecognized subcommand '${command}'`)
  process.exitCode = 2
}
