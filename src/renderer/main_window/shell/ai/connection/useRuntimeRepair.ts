import { useMemo, useRef, useState } from 'react'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAction } from '../../state/useAction.ts'
import { openInstallPage } from './openInstallPage.ts'
import {
  chooseRuntimeProgram,
  inspectRuntime,
  isHealthy,
  signInToRuntime,
} from './RuntimeStatusStore.ts'

/** A provider that can't be used yet. Without a status, the question for it has failed. */
export interface Attention {
  providerId: string
  status: RuntimeDescriptor | null
}

export type RuntimeRepair = ReturnType<typeof useRuntimeRepair>

/** Finds out what a provider needs, and does it. The latest question counts, but a sign-in goes on. */
export function useRuntimeRepair(onChanged: (providerId: string) => void) {
  const [attention, setAttention] = useState<Attention | null>(null)
  const { run, running, failure, stop } = useAction<'check' | 'sign-in' | 'install'>()
  const signingIn = useRef<Promise<void> | null>(null)
  const isGivenUp = useRef(false)

  const actions = useMemo(() => {
    const show = (status: RuntimeDescriptor) =>
      setAttention(isHealthy(status) ? null : { providerId: status.providerId, status })

    /** Null without an answer, or with one that nobody waits for any more. */
    async function inspect(providerId: string, ask = inspectRuntime) {
      if (signingIn.current) return null
      stop()
      let found: RuntimeDescriptor | null = null
      await run('check', async (signal) => {
        try {
          const status = await ask(providerId)
          if (signal.aborted) return
          found = status
          show(status)
        } catch (error) {
          // What was known of this provider still leads further.
          const keep = (held: Attention | null) =>
            held?.providerId === providerId ? held : { providerId, status: null }
          if (!signal.aborted) setAttention(keep)
          throw error
        }
      })
      return found as RuntimeDescriptor | null
    }

    async function check(providerId: string, ask = inspectRuntime) {
      const status = await inspect(providerId, ask)
      return status !== null && isHealthy(status)
    }

    async function checkAgain(providerId: string, ask = inspectRuntime) {
      if (await check(providerId, ask)) onChanged(providerId)
    }

    function signIn(providerId: string) {
      signingIn.current ??= (async () => {
        stop()
        isGivenUp.current = false
        await run('sign-in', async (signal) => {
          const status = await signInWithBrowser(providerId)
          onChanged(providerId)
          // The user may have gone on without it.
          if (signal.aborted) return
          show(status)
          if (!isHealthy(status) && !isGivenUp.current) throw new Error(status.health.message)
        })
        signingIn.current = null
      })()
      return signingIn.current
    }

    return {
      show,
      check,
      signIn,
      /** The user gives the sign-in up, and needs no word that it has failed. */
      expectNoSignIn() {
        isGivenUp.current = true
      },
      async connect(providerId: string) {
        const status = await inspect(providerId)
        if (status?.health.code === 'unauthenticated') await signIn(providerId)
      },
      checkAgain,
      chooseProgram: (providerId: string) =>
        checkAgain(providerId, () => chooseRuntimeProgram(providerId)),
      install: (providerId: string) => run('install', () => openInstallPage(providerId)),
      dismiss() {
        stop()
        setAttention(null)
      },
    }
  }, [run, stop, onChanged])

  return { ...actions, attention, running, failure }
}

const pause = 750

/** Also goes on with a sign-in that was begun before this window opened. */
async function signInWithBrowser(providerId: string) {
  const isUnderWay = async () => {
    const { sessionId } = await BridgeClient.runtimeAuthentication(providerId)
    return sessionId !== null
  }
  if (!(await isUnderWay())) return signInToRuntime(providerId)
  do await new Promise((resolve) => setTimeout(resolve, pause))
  while (await isUnderWay())
  return inspectRuntime(providerId)
}
