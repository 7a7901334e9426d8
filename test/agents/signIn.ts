import { setTimeout as wait } from 'node:timers/promises'
import type { World } from './World.ts'

type Agent = 'claude' | 'codex'

/** Ends a sign-in as the browser would, with an address or refused. */
export function endSignIn(world: World, agent: Agent, email: string | null) {
  world.change(agent, (content) => {
    content.signIns += 1
    content.account = email === null ? null : { organization: 'birkholm', planType: 'plus', email }
  })
}

/** Waits until the user has finished in the browser. */
export async function waitForSignIn(world: World, agent: Agent) {
  const { signIns, signInTakes } = world.read(agent)
  const end = Date.now() + (signInTakes ?? Number.POSITIVE_INFINITY)
  while (world.read(agent).signIns === signIns) {
    if (Date.now() > end) endSignIn(world, agent, 'anna.berg@birkholm.example')
    await wait(20)
  }
  return world.read(agent).account
}
