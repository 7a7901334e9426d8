import { spawn } from 'node:child_process'
import { stripVTControlCharacters } from 'node:util'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { SignInProgress } from '../BrowserSignIn.ts'
import { isOnSignInHost } from '../providerHosts.ts'

const launchLimitMs = 30_000
const longestInvitation = 128_000
const longestAddress = 8192

/**
 * Lets the agent sign the user in. It opens the browser itself, with an address that ends the sign-in
 * by itself; the one that it prints is for when no browser came.
 */
export async function signInWithClaude(
  executablePath: string,
  { signal, pageFound }: SignInProgress,
) {
  const stop = new AbortController()
  const login = spawn(executablePath, ['auth', 'login', '--claudeai'], {
    signal: AbortSignal.any([signal, stop.signal]),
    // A sign-in that was given up must not go on, and a program may ignore SIGTERM.
    killSignal: 'SIGKILL',
    stdio: 'pipe',
    windowsHide: true,
  })
  const giveUp = (message: string) => stop.abort(new ProductError('runtime-unavailable', message))
  const launch = setTimeout(() => giveUp('Claude did not show where to sign in.'), launchLimitMs)
  let length = 0
  for (const output of [login.stdout, login.stderr]) {
    let text = ''
    output.setEncoding('utf8').on('data', (piece: string) => {
      if (length === Number.POSITIVE_INFINITY) return
      text += piece
      length += piece.length
      const page = findSignInPage(text)
      if (page) {
        clearTimeout(launch)
        length = Number.POSITIVE_INFINITY
        pageFound(page)
      } else if (length > longestInvitation) giveUp('Claude printed too much.')
    })
  }
  try {
    const ended = new Promise<void>((resolve) => {
      login.once('error', () => resolve())
      // Not 'close': the browser may have been given the program's output, and keeps it open.
      login.once('exit', () => resolve())
    })
    await whileWanted(ended, stop.signal)
  } finally {
    clearTimeout(launch)
  }
}

/** The first address that may be opened. It must be whole, so something has to follow it. */
function findSignInPage(output: string) {
  const text = stripVTControlCharacters(output)
  const addresses = text.match(/https:\/\/[^\s<>"']+(?=[\s<>"'])/g) ?? []
  return addresses.find(isProviderSignInUrl)
}

export function isProviderSignInUrl(address: string) {
  if (address.length > longestAddress || !isOnSignInHost('anthropic', address)) return false
  const { pathname, searchParams } = new URL(address)
  return (
    /^(\/cai)?\/oauth\/authorize$/.test(pathname) &&
    searchParams.get('response_type') === 'code' &&
    ['client_id', 'state', 'code_challenge'].every((name) => searchParams.get(name))
  )
}
