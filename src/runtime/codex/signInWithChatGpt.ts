/*
 * Starts a sign-in through the app server, hands its page to the caller and then polls until a
 * ChatGPT account can be read. Notifications only shorten the pause between two looks or report a
 * failed sign-in; success is believed once account/read shows the account. The loop ends by that
 * account, an error or the caller's signal, and the listeners are removed in each case.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SignInProgress } from '../BrowserSignIn.ts'
import { isOnSignInHost } from '../providerHosts.ts'
import { askAppServer } from './appServerMessages.ts'
import type { JsonRpcStdioClient, RpcParameters } from './JsonRpcStdioClient.ts'

const pause = 1000

/** Lets the user sign in on ChatGPT's page and waits until the agent has the account. */
export async function signInWithChatGpt(client: JsonRpcStdioClient, progress: SignInProgress) {
  const { signal, pageFound, openPage } = progress
  // Kept by loginId, so that the end of another sign-in isn't taken for this one.
  const outcomes = new Map<unknown, unknown>()
  let isClosed = false
  let wake = new AbortController()
  const listen = (method: string, { loginId, success }: RpcParameters) => {
    // It may come before the answer that names the sign-in.
    if (method === 'account/login/completed') outcomes.set(loginId, success)
    if (method.startsWith('account/')) wake.abort()
  }
  const close = () => {
    isClosed = true
    wake.abort()
  }
  client.on('notification', listen)
  client.on('closed', close)
  let loginId: string | undefined
  try {
    const login = await askAppServer(client, 'account/login/start', {
      type: 'chatgpt',
      useHostedLoginSuccessPage: true,
      appBrand: 'chatgpt',
    })
    loginId = login.loginId
    signal.throwIfAborted()
    // The page is checked before its address is passed on, so one on an unexpected host isn't
    // opened.
    pageFound(signInPage(login))
    await openPage()
    while (!signal.aborted) {
      // Renewed before the checks: a notification that arrives while the account is read then
      // aborts this controller, and the pause below ends at once. Renewed later, it would be lost
      // for up to a second.
      wake = new AbortController()
      if (isClosed) {
        const message = 'ChatGPT disconnected during sign-in. Try again.'
        throw new ProductError('runtime-unavailable', message)
      }
      if (outcomes.get(loginId) === false) {
        throw new ProductError('cancelled', 'ChatGPT sign-in was not completed.')
      }
      if (await readChatGptAccount(client, 5000).catch(() => null)) return
      const woken = AbortSignal.any([wake.signal, signal])
      await wait(pause, undefined, { signal: woken }).catch(() => {})
    }
  } finally {
    client.off('notification', listen)
    client.off('closed', close)
    // Else the page that was given up could still sign an account in.
    if (signal.aborted && loginId)
      client.request('account/login/cancel', { loginId }).catch(() => {})
  }
}

/** Null when nobody is signed in with ChatGPT. */
export async function readChatGptAccount(client: JsonRpcStdioClient, timeoutMs?: number) {
  const { account } = await askAppServer(client, 'account/read', { refreshToken: false }, timeoutMs)
  return account?.type === 'chatgpt' ? account : null
}

function signInPage({ type, authUrl = '' }: { type: string; authUrl?: string }) {
  if (type !== 'chatgpt') {
    throw new ProductError('unsupported', 'ChatGPT subscription sign-in is required.')
  }
  if (!isOnSignInHost('openai', authUrl)) {
    throw new ProductError('invalid-path', 'Unexpected ChatGPT sign-in destination.')
  }
  return authUrl
}
