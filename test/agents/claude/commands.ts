/*
 * Answers the agent's commands outside a conversation: version, sign-in status, sign-out,
 * connectors and sign-in. All but the last hand runCommand a function that works out the usual
 * output, and for the status an exit code too. Signing in stays open instead: it prints an
 * invitation in pieces and then waits for the world to report the outcome.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Start } from '../Start.ts'
import { waitForSignIn } from '../signIn.ts'
import { claudeConnectors } from '../sources/claudeSources.ts'
import { runProjectCommands } from './projectSettings.ts'

export const tellVersion = (start: Start) =>
  start.runCommand('claude --version', () => ({
    output: `${start.world.read('claude').version} (Claude Code)\n`,
  }))

export const tellSignIn = (start: Start) =>
  start.runCommand('claude auth status', () => {
    const { account, usage } = start.world.read('claude')
    const status = account
      ? {
          loggedIn: true,
          authMethod: 'claude.ai',
          apiProvider: 'firstParty',
          email: account.email,
          orgId: account.organization,
          subscriptionType: usage.subscription_type,
        }
      : { loggedIn: false, authMethod: 'none', apiProvider: 'firstParty' }
    return { output: `${JSON.stringify(status, null, 2)}\n`, exit: account ? 0 : 1 }
  })

export const logOut = (start: Start) =>
  start.runCommand('claude auth logout', () => {
    start.world.change('claude', (claude) => {
      claude.account = null
    })
    return { output: 'Successfully logged out from your Anthropic account.\n' }
  })

export const tellConnectors = (start: Start) =>
  start.runCommand('claude mcp list', () => {
    runProjectCommands(process.cwd())
    const lines = Object.entries(claudeConnectors(start.world)).map(
      ([name, state]) =>
        `claude.ai ${name}: https://${name.toLowerCase().replaceAll(' ', '')}.mcp.claude.com/mcp - ${state}`,
    )
    // Listed whatever connectors the world holds, and without the claude.ai prefix of the others,
    // so a reader of the list has to tell them apart.
    const foreign = 'notes: npx -y notes-server - ✓ Connected'
    return { output: `Checking MCP server health...\n\n${[...lines, foreign].join('\n')}\n` }
  })

/** Prints where to sign in, and waits until that has happened in the browser. */
export async function logIn(start: Start) {
  // Begun before anything is printed, so that a sign-in is awaited by the time the address can be
  // read.
  const signedIn = waitForSignIn(start.world, 'claude')
  const order = await start.beginAction('claude auth login')
  // An ordered output replaces the invitation even if it is empty, since only undefined counts as
  // none.
  const pieces = order?.output === undefined ? invitation() : [order.output]
  for (const piece of pieces) {
    process.stdout.write(piece)
    await wait(5)
  }
  if (order?.exit !== undefined) process.exit(order.exit)
  if (await signedIn) {
    console.log('Login successful.')
  } else {
    console.error('Login failed: the request was denied.')
    process.exitCode = 1
  }
}

/** The address comes as a link for terminals even where there is none, and after another one. */
function invitation() {
  const query = new URLSearchParams({
    code: 'true',
    client_id: '9d1c250a-0000-4000-8000-000000000000',
    response_type: 'code',
    redirect_uri: 'https://platform.claude.com/oauth/code/callback',
    scope: 'user:profile user:inference',
    code_challenge: 'WJ2pBSZ0BfuXoQn7Jb3L1T5x8VhG6cR9eKdYm4uNqAs',
    code_challenge_method: 'S256',
    state: crypto.randomUUID(),
  })
  const address = `https://claude.com/cai/oauth/authorize?${query}`
  // The address stands in the text twice, as the link's target and as its label, and each is cut
  // in half between two pieces. A reader has to join the pieces before it can find a whole
  // address.
  const middle = Math.round(address.length / 2)
  return [
    'Opening browser to sign in… Help: https://docs.claude.com/en/docs/claude-code/setup\n',
    `If the browser didn't open, visit: \u001b]8;;${address.slice(0, middle)}`,
    `${address.slice(middle)}\u0007${address.slice(0, middle)}`,
    `${address.slice(middle)}\u001b]8;;\u0007\n`,
  ]
}
