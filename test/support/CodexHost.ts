import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { CodexRuntime } from '../../src/runtime/codex/CodexRuntime.ts'
import type { RunHandle } from '../../src/runtime/ProviderRuntime.ts'
import type { RuntimePorts } from '../../src/runtime/RuntimePorts.ts'
import { defaultCommunicationStyle } from '../../src/shared/records/defaultCommunicationStyle.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'
import { createWorkspace } from '../../src/workspace/createWorkspace.ts'
import { StandInAgents } from '../agents/StandInAgents.ts'

/** A workspace and an agent for runtimes of ChatGPT, for a whole file of tests. */
export class CodexHost {
  readonly agents: StandInAgents
  readonly workspacePath: string
  /** The sign-in pages that were opened. */
  readonly opened: string[] = []
  /** For all tests that need no ports. */
  readonly runtime: CodexRuntime
  /**
   * Counts state directories and run ids together. The shared runtime takes `codex-1`, so a
   * request made right after it is `run-2`; tests shouldn't rely on ids starting at 1.
   */
  #count = 0

  static async start() {
    const agents = await StandInAgents.start()
    const workspacePath = join(agents.folder, 'Work')
    await createWorkspace(workspacePath, {
      executiveName: 'Ada',
      tavrinName: 'Tavrin',
      timezone: 'Europe/Berlin',
      communication: { ...defaultCommunicationStyle },
      storageClassification: 'local',
    })
    return new CodexHost(agents, workspacePath)
  }

  private constructor(agents: StandInAgents, workspacePath: string) {
    this.agents = agents
    this.workspacePath = workspacePath
    // Must come after `agents` is set, because the state directory is placed in its folder.
    this.runtime = this.#createRuntime({})
  }

  async close() {
    // Disposed before the agents that it uses are closed.
    this.runtime.dispose()
    await this.agents.close()
  }

  /** A runtime of its own, until the test ends. */
  openRuntime(ports: RuntimePorts = {}) {
    const runtime = this.#createRuntime(ports)
    onTestFinished(() => runtime.dispose())
    return runtime
  }

  #createRuntime(ports: RuntimePorts) {
    // Each runtime gets a directory of its own, so none finds the state of another.
    const stateDirectory = join(this.agents.folder, `codex-${++this.#count}`)
    return new CodexRuntime({
      stateDirectory,
      configuredExecutablePath: () => this.agents.codex,
      // Records the address, so that a test can look at it and no page opens.
      openLink: async (url) => void this.opened.push(url),
      // Copied text is dropped.
      writeText: async () => {},
      ports,
    })
  }

  request(prompt: string, changes: Partial<RunRequest> = {}): RunRequest {
    const { workspacePath } = this
    const runId = `run-${++this.#count}`
    return { runId, workspaceId: 'workspace', workspacePath, prompt, ...changes }
  }
}

/** All events of a run, whose numbers have no gap. */
export async function readAll({ events }: Pick<RunHandle, 'events'>) {
  // Returns only when the run's events end; a run that hangs keeps the test waiting.
  const read: RunEvent[] = []
  for await (const event of events) read.push(event)
  // Sequences must be 0, 1, 2 and so on: 0, 1, 3 fails, as does a swapped pair. A run without
  // events passes.
  expect(read.map(({ sequence }) => sequence)).toEqual(read.map((_, index) => index))
  return read
}
