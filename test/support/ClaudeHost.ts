import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { ServiceProcess } from '../../src/platform/Desktop.ts'
import { Services } from '../../src/platform/system/Services.ts'
import { AgentRuntimeHost } from '../../src/runtime/claude/AgentRuntimeHost.ts'
import { ClaudeProgram } from '../../src/runtime/claude/ClaudeProgram.ts'
import type { RuntimePorts } from '../../src/runtime/RuntimePorts.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import { StandInAgents } from '../agents/StandInAgents.ts'
import { buildPrograms } from './buildPrograms.ts'
import { sessionFolders } from './prepareStart.ts'

/** The real agent process and a stand-in for Claude, for a whole file of tests. */
export class ClaudeHost {
  readonly agents: StandInAgents
  readonly workspacePath: string
  /** The agent processes that were started, the last one last. */
  readonly processes: ServiceProcess[] = []
  /** For all tests that need no ports. */
  readonly runtime: AgentRuntimeHost
  #services: Services
  #count = 0

  static async start() {
    const agents = await StandInAgents.start()
    // The agent process inherits them.
    Object.assign(process.env, sessionFolders(agents.folder))
    // Built into the folder given to `Services`, under the name that `#createRuntime` forks.
    await buildPrograms(agents.folder, { 'agent-worker': 'src/agent-worker/agent-worker.ts' })
    await mkdir(join(agents.folder, 'Work'))
    return new ClaudeHost(agents)
  }

  private constructor(agents: StandInAgents) {
    this.agents = agents
    this.workspacePath = join(agents.folder, 'Work')
    this.#services = new Services(agents.folder)
    this.runtime = this.#createRuntime({}, this.program())
  }

  /**
   * The runtime goes first, while the agents it works with are still there.
   */
  async close() {
    this.runtime.dispose()
    await this.agents.close()
  }

  program() {
    // A function, so the path is read when it is asked for.
    return new ClaudeProgram(() => this.agents.claude)
  }

  /** A runtime of its own, until the test ends. */
  openRuntime(ports: RuntimePorts = {}, program = this.program()) {
    const runtime = this.#createRuntime(ports, program)
    // Vitest allows this only while a test runs, so `openRuntime` can't be called from a
    // `beforeAll`.
    onTestFinished(() => runtime.dispose())
    return runtime
  }

  /**
   * Run ids count up within the host: `run-1`, `run-2`. `changes` comes last and may replace any
   * field, even the id.
   */
  request(prompt: string, changes: Partial<RunRequest> = {}): RunRequest {
    const { workspacePath } = this
    const runId = `run-${++this.#count}`
    return { runId, workspaceId: 'workspace', workspacePath, prompt, ...changes }
  }

  #createRuntime(ports: RuntimePorts, program: ClaudeProgram) {
    // The requested path is ignored: whatever the runtime asks for, the built worker is started.
    // Each process is recorded before it is handed over.
    const fork = (_: string, name: string) => {
      const started = this.#services.fork('agent-worker.mjs', name)
      this.processes.push(started)
      return started
    }
    const services = { fork, createPortPair: () => this.#services.createPortPair() }
    return new AgentRuntimeHost({ services, program, ports })
  }
}
