/*
 * Walks one sign-in from its start to its cancellation, with a browser that refuses to open and an
 * array for a clipboard. The work given to `start` never settles by itself, so `ended` can finish
 * only through the cancel near the end.
 */
import { expect, test } from 'vitest'
import { BrowserSignIn, type SignInProgress } from './BrowserSignIn.ts'

test('the user sees each step, may copy the address where no browser starts, and may give up', async () => {
  const copied: string[] = []
  const signIn = new BrowserSignIn({
    providerName: 'ChatGPT',
    openLink: () => Promise.reject(new Error('no browser')),
    writeText: async (text) => void copied.push(text),
  })
  let progress!: SignInProgress
  // `start` calls the work before it first waits, so `progress` is already set when the call
  // returns its promise.
  const ended = signIn.start((given) => {
    progress = given
    return new Promise(() => {})
  })
  const sessionId = signIn.state().sessionId!
  expect(signIn.state()).toEqual({ sessionId, phase: 'starting', canOpen: false })
  await expect(signIn.start(async () => {})).rejects.toThrow('Sign-in is already in progress.')

  progress.pageFound('https://chatgpt.com/sign-in')
  expect(signIn.state()).toMatchObject({ phase: 'waiting', canOpen: true })
  await progress.openPage()
  expect(signIn.state()).toMatchObject({ phase: 'browser-unavailable', canOpen: true })
  // An id that isn't the current one finds no sign-in, so `copied` ends up with one address, not
  // two.
  await signIn.copy('an earlier sign-in')
  await signIn.copy(sessionId)
  expect(copied).toEqual(['https://chatgpt.com/sign-in'])

  signIn.cancel('an earlier sign-in')
  signIn.cancel(sessionId)
  await expect(ended).rejects.toMatchObject({
    code: 'cancelled',
    message: 'ChatGPT sign-in was not completed.',
  })
  expect(progress.signal.aborted).toBe(true)
  expect(signIn.state()).toEqual({ sessionId: null, phase: 'idle', canOpen: false })
})
