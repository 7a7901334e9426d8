/*
 * Builds the worker programs, starts the workspace shell with the agents of `startAgents` and
 * creates a workspace in a new home. The workers are built into the agents' folder, which the
 * services are given too, so this comes before the first start. Home, agents and services are made
 * once, and a further start uses the same ones.
 */
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import { Services } from '../../src/platform/system/Services.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'
import { startAgents } from '../agents/startAgents.ts'
import { buildPrograms } from './buildPrograms.ts'
import { identity, makeHome } from './makeHome.ts'
import { startWorkspaceShell } from './startWorkspaceShell.ts'

/** The application without its window, with an open workspace and both agents, until the test ends. */
export async function startAiShell(...world: Parameters<typeof startAgents>) {
  const agents = await startAgents(...world)
  const home = await makeHome()
  await buildPrograms(agents.folder, {
    'agent-worker': 'src/agent-worker/agent-worker.ts',
    'document-worker': 'src/document-worker/document-worker.ts',
    'routine-store-worker': 'src/routine-store-worker/routine-store-worker.ts',
  })
  const services = new Services(agents.folder)
  const start = () =>
    startWorkspaceShell(home, agents, {
      // Only the ending changes: `agent-worker.js` becomes `agent-worker.mjs`.
      fork: (program, name) => services.fork(program.replace(/js$/, 'mjs'), name),
      createPortPair: () => services.createPortPair(),
    })
  const application = await start()
  const workspacePath = join(home, 'Work')
  await application.request('workspace.create', { path: workspacePath, personalization: identity })

  // Numbers the runs `run-1`, `run-2` and so on, unless a test gives its own `runId`. Both `run`
  // and `untilEnded` speak to the first application, not to one that `startAgain` answers.
  let count = 0
  return {
    ...application,
    agents,
    home,
    workspacePath,
    /** The run of a routine, once it has ended. */
    untilEnded: (occurrenceId: string) =>
      vi.waitFor(
        async () => {
          // A run that is unknown or still going fails the expectation below, and so is asked for
          // again.
          const run = await application.request('routines.occurrence', { occurrenceId })
          expect(run?.completedAt).toBeTruthy()
          return run!
        },
        { timeout: 300_000, interval: 100 },
      ),
    /** After a quit. */
    startAgain: start,
    /** All events of a run, from its start to its end. */
    async run(providerId: string, prompt: string, changes: Partial<RunRequest> = {}) {
      const profile = defaultRunProfile(providerId)
      const { events } = await application.services.runtime.registry.start({
        runId: `run-${++count}`,
        workspaceId: application.shell.workspace.requireWorkspaceId(),
        workspacePath,
        prompt,
        runConfiguration: { requested: profile, effective: profile, fallbackReason: null },
        ...changes,
      })
      // The events are handed over only when the stream closes. A test that has to do something in
      // the middle of a run must not await this first.
      const read: RunEvent[] = []
      for await (const event of events) read.push(event)
      return read
    },
  }
}
