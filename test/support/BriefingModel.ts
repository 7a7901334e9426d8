/*
 * Runs briefings without a provider: `start` records the request, gives a model access to a
 * prepared world, and lets a script or a habit write the answer. The model's tool calls and its
 * text become events in the queue that the returned handle carries. The answer goes on after the
 * handle is returned, and its failure becomes the run's last event. Scripts and durations are
 * looked up by stage at each start, so a test sets them beforehand.
 */
import { classifyTool } from '../../src/runtime/connectors/classifyTool.ts'
import type { RunHandle, RuntimeConnection } from '../../src/runtime/ProviderRuntime.ts'
import type { ConnectorRead, ReadWatcher } from '../../src/runtime/policy/connectorPorts.ts'
import { RunEventQueue } from '../../src/runtime/RunEventQueue.ts'
import type { BriefingStage } from '../../src/shared/records/briefing.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'
import { briefingHabits } from '../agents/model/briefingHabits.ts'
import type { Model } from '../agents/model/Model.ts'
import { claudeSourceTools } from '../agents/sources/claudeSources.ts'
import type { MailEntry } from '../agents/sources/mailbox.ts'
import { World } from '../agents/World.ts'
import { writeWorld } from '../agents/writeWorld.ts'
import { makeTestFolder } from './makeTestFolder.ts'
import type { TestClock } from './TestClock.ts'

interface Given {
  clock: TestClock
  mail: MailEntry[]
  userAddress: string
}

/** What a model does instead of what it would do by itself. */
type Script = (model: Model, request: RunRequest) => unknown

/** The runs of briefings, answered by the stand-ins' model at once; `seconds` says how long they take. */
export class BriefingModel {
  /**
   * In the order of their starts, including runs that fail later. `count` and `researched` are
   * derived from it.
   */
  readonly requests: RunRequest[] = []
  readonly scripts: Partial<Record<BriefingStage, Script>> = {}
  /** Of each run, by stage. */
  readonly seconds: Partial<Record<BriefingStage, number>> = {}
  readonly world: World
  /** Learns what the runs read. */
  watcher: ReadWatcher = {}
  #clock: TestClock

  private constructor(clock: TestClock, world: World) {
    this.#clock = clock
    this.world = world
  }

  /**
   * Writing the world is asynchronous, which a constructor can't be, so instances come from here.
   * The files must exist before `World` is given their folder.
   */
  static async open({ clock, mail, userAddress: address }: Given) {
    const folder = await makeTestFolder()
    writeWorld(folder, { mail: [{ service: 'gmail', address, messages: mail }], calendar: [] })
    return new BriefingModel(clock, new World(folder))
  }

  /**
   * Full tool names, such as `mcp__claude_ai_Gmail__get_thread`.
   */
  readonly tools = ['search_threads', 'get_thread'].map((name) => `mcp__claude_ai_Gmail__${name}`)

  /** Nobody has chosen a model, so nothing more is asked of it. */
  connection() {
    return {} as RuntimeConnection
  }

  /**
   * Does nothing; a run is cancelled through its own handle.
   */
  async cancel() {}

  /** The titles of the meetings that were researched. */
  researched() {
    // Takes the first title in each prompt, which must be written as `"title":"Board"` with no
    // space after the colon. A prompt without one gives undefined.
    return this.requests
      .filter(({ briefingExecution }) => briefingExecution?.stage === 'research')
      .map(({ prompt }) => /"title":"([^"]+)"/.exec(prompt)?.[1])
  }

  count(stage: BriefingStage) {
    return this.requests.filter(({ briefingExecution }) => briefingExecution?.stage === stage)
      .length
  }

  /**
   * The request must have a `briefingExecution`. Without one this rejects, though the request is
   * already recorded.
   */
  async start(request: RunRequest): Promise<RunHandle> {
    this.requests.push(request)
    const { runId, prompt, briefingExecution, allowedConnectorTools = [] } = request
    const { stage } = briefingExecution!
    const events = new RunEventQueue()
    // The event is spread last, so it can replace the common fields.
    const tell = (event: object) =>
      events.push({ schemaVersion: 1, runId, mode: 'daily-briefing', ...event } as RunEvent)
    // The cast hides that only these members exist; a script that reaches for another finds
    // undefined.
    const model = {
      prompt,
      sources: allowedConnectorTools,
      tools: [],
      use: async (tool: string, input: object = {}) => {
        // Looking up tools reads no source, so it leaves no event and isn't told to the watcher.
        if (tool === 'ToolSearch') return
        // The start is told before the read and the receipt after it. A read that throws therefore
        // leaves a started tool without a receipt.
        tell({ type: 'tool', phase: 'started', toolCallId: crypto.randomUUID(), toolName: tool })
        const output = await this.#read(request, tool, input)
        tell({ type: 'receipt' })
        return output
      },
    } as unknown as Model
    // The first habit whose `when` occurs in the prompt wins, so their order matters. If none fits
    // and the stage has no script, the call below throws and the run fails.
    const habit = briefingHabits.find(({ when }) => prompt.includes(String(when)))?.does as Script
    const answer = async () => {
      // Comes before the first `await`, so it has happened by the time `start` returns. 90 seconds
      // are passed as 90,000.
      this.#clock.sleep((this.seconds[stage] ?? 0) * 1000)
      const text = await (this.scripts[stage] ?? habit)(model, request)
      tell({ type: 'assistant', partial: false, text })
      events.end({ type: 'completed', sessionId: null } as RunEvent)
    }
    // Not awaited, so the caller gets the handle while the answer is still being made. The catch
    // turns a rejection into a failed run.
    answer().catch((failure: Error) =>
      events.end({ type: 'failed', code: 'provider', message: failure.message } as RunEvent),
    )
    // Cancelling ends the queue without a completed or failed event.
    return { runId, sessionId: null, events, cancel: async () => events.end() }
  }

  async #read({ runId }: RunRequest, toolName: string, input: object) {
    // A name that isn't among the source tools throws here, which fails the run unless the script
    // catches it.
    const tool = claudeSourceTools(this.world).get(toolName)!
    const output = tool.call(input, { world: this.world, tool: toolName })
    const read: ConnectorRead = {
      operation: classifyTool('anthropic', toolName)!,
      mode: 'daily-briefing',
      runId,
      callerRunId: runId,
      toolName,
      input: { ...input },
      operationKey: toolName,
      occurredAt: '',
      account: null,
    }
    // Awaited before the model gets the output, so the watcher has finished with one read before
    // the script goes on.
    await this.watcher.readSucceeded?.(read, output)
    return output
  }
}
