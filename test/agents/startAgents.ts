import { onTestFinished } from 'vitest'
import { StandInAgents } from './StandInAgents.ts'

/** Both agents with a world of their own, until the test ends. */
export async function startAgents(...world: Parameters<typeof StandInAgents.start>) {
  const agents = await StandInAgents.start(...world)
  onTestFinished(() => agents.close())
  return agents
}
