/*
 * Each call to a local tool passes through here. `execute` starts it with an abort signal of its
 * own, `#execute` parses the input, reads the policy anew and checks permission, and `#perform`
 * opens the folders and hands over to the file or command code. Once the policy has been read,
 * success and failure both end in a receipt. The set of running calls links the two sides:
 * `execute` adds and removes entries, while `cancelRun` and `cancelAll` abort the signals of those
 * still in it.
 */
import type { DesktopImages } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import { LocalToolArguments as given, type LocalToolName } from '../../shared/records/localTools.ts'
import type { WorkspaceWriteCoordinator } from '../../workspace/coordination/WorkspaceWriteCoordinator.ts'
import type { LocalWork, ToolCallContext } from '../RuntimePorts.ts'
import type { ToolOwner } from '../tools/ToolDispatcher.ts'
import { assertMayRun } from './assertMayRun.ts'
import { CommandTool } from './commands/CommandTool.ts'
import { inspectExecutionEnvironment } from './commands/executionEnvironment.ts'
import type { DeliverableRegistry } from './deliverables/DeliverableRegistry.ts'
import { OutputCapture } from './deliverables/OutputCapture.ts'
import { AuthorizedFolders } from './files/AuthorizedFolders.ts'
import type { CopyStages } from './files/CopyStages.ts'
import { FileChanges } from './files/FileChanges.ts'
import { FileReading } from './files/FileReading.ts'
import type { ProtectedPlaces } from './files/ProtectedPlaces.ts'
import { LocalReceipts, localToolActionReceipt } from './LocalReceipts.ts'
import type { LocalToolCall, LocalToolOutcome } from './LocalToolOutcome.ts'

interface Needs {
  /** Its real path. */
  workspace: string
  places: ProtectedPlaces
  writes: WorkspaceWriteCoordinator
  stages: CopyStages
  images: Pick<DesktopImages, 'resize'>
  deliverables: Pick<DeliverableRegistry, 'register'>
  readPolicy(): Promise<WorkspacePolicy>
}

interface RunningCall {
  runId: string
  stop: AbortController
  /**
   * Settles only after the receipt has been dealt with, so waiting for it covers that write too.
   */
  ended: Promise<unknown>
}

/** The files and commands of the computer, within the folders and limits that the user has set. */
export class LocalComputerTools implements ToolOwner, LocalWork {
  readonly names = Object.keys(given) as LocalToolName[]
  readonly inspectExecutionEnvironment = inspectExecutionEnvironment
  #needs: Needs
  #receipts: LocalReceipts
  #reading: FileReading
  #changes: FileChanges
  /**
   * One instance for all runs, since the count of busy slots lives in it; with one per call, the
   * limit would count nothing.
   */
  #commands = new CommandTool()
  #running = new Set<RunningCall>()

  constructor(needs: Needs) {
    const { workspace, images } = needs
    this.#needs = needs
    this.#receipts = new LocalReceipts(workspace)
    this.#reading = new FileReading(images)
    this.#changes = new FileChanges(needs)
  }

  async execute(name: string, input: unknown, context: ToolCallContext) {
    // An own-property check, so that inherited names such as `toString` are refused too, instead
    // of being looked up as tools.
    if (!Object.hasOwn(given, name)) {
      throw new ProductError('unsupported', 'Unknown controlled local tool')
    }
    const stop = new AbortController()
    // Not awaited yet: the call has to be in the set while it works, or a cancellation couldn't
    // find it. Even a parse error arrives as a rejection, because `#execute` is async.
    const ended = this.#execute(name as LocalToolName, input, context, stop.signal)
    const call = { runId: context.runId, stop, ended }
    this.#running.add(call)
    try {
      return await ended
    } finally {
      this.#running.delete(call)
    }
  }

  /** Ends the commands of a run, and keeps it from changing what it hasn't changed yet. */
  cancelRun(runId: string) {
    this.#cancel((call) => call.runId === runId)
  }

  /** Resolves when nothing is left of them. */
  async cancelAll() {
    this.#cancel(() => true)
    // Aborted calls reject, and `allSettled` still waits for the others, where `Promise.all` would
    // give up at the first.
    await Promise.allSettled([...this.#running].map(({ ended }) => ended))
  }

  #cancel(isMeant: (call: RunningCall) => boolean) {
    // This reason is what `throwIfAborted` throws later, and its code gives the receipt the status
    // `cancelled`.
    const reason = new ProductError('cancelled', 'The local operation was stopped')
    for (const call of this.#running) if (isMeant(call)) call.stop.abort(reason)
  }

  async #execute(
    toolName: LocalToolName,
    input: unknown,
    context: ToolCallContext,
    signal: AbortSignal,
  ) {
    const startedAt = performance.now()
    diagnostics.emit('local.operation', { localTool: toolName, outcome: 'started' })
    // Input and policy come before the `try`, as a receipt needs the policy's version: a call that
    // fails at either leaves none.
    const parsed = given[toolName].parse(input)
    const policy = await this.#needs.readPolicy()
    const call = { runId: context.runId, toolName, policyVersion: policy.version, startedAt }
    // A function, so that the duration is measured when the event is sent, not here.
    const fields = () => ({ localTool: toolName, durationMs: performance.now() - startedAt })
    try {
      assertMayRun(toolName, context, policy)
      const { outcome, artifacts } = await this.#perform(toolName, parsed, context, policy, signal)
      diagnostics.emit('local.operation', { ...fields(), outcome: 'completed' })
      const receipt = await this.#receipts.ofSuccess(call, outcome)
      const shown = artifacts.length > 0
      return {
        result: shown ? { ...outcome.result, displayedArtifacts: artifacts } : outcome.result,
        artifacts: shown ? artifacts : undefined,
        receipt,
        actionReceipt: localToolActionReceipt(receipt),
      }
    } catch (failure) {
      diagnostics.capture('local.operation', failure, { ...fields(), outcome: 'failed' })
      // A failed write of the receipt is absorbed in there, so the caller gets the original
      // failure.
      await this.#receipts.ofFailure(call, failure)
      throw failure
    }
  }

  async #perform(
    toolName: LocalToolName,
    parsed: unknown,
    context: ToolCallContext,
    { authorizedRoots, localTools }: WorkspacePolicy,
    signal: AbortSignal,
  ) {
    const { workspace, places, deliverables } = this.#needs
    const others = [...authorizedRoots, ...localTools.rememberedRoots, ...context.transientRoots]
    const folders = await AuthorizedFolders.open(workspace, others, places)
    // Has to begin before the tool changes anything, and only for interactive runs. If it can't
    // begin, the tool still runs, but without artifacts.
    const capture =
      context.mode === 'interactive'
        ? await OutputCapture.begin(toolName, parsed, folders).catch(() => null)
        : null
    // A cancellation may have come during the awaits above; this is the last check before the tool
    // starts to act.
    signal.throwIfAborted()
    const call = { folders, settings: localTools, signal }
    // The compiler can't match an input to a tool name known only at run time, hence `never`.
    // `#execute` has parsed the input with the schema of the same name.
    const outcome = await this.#tools[toolName](parsed as never, call)
    // A command that ends with a non-zero or null exit code doesn't throw, but its files aren't
    // shown. Other tools may have no exit code, hence the check of the name.
    const isFailed = toolName === 'command_execute' && outcome.exitCode !== 0
    const artifacts = capture && !isFailed ? await capture.end(deliverables) : []
    // Showing is all that was asked for here, so having no artifact is a failure, whether the
    // capture never began or found nothing.
    if (toolName === 'file_show' && artifacts.length === 0) {
      throw new ProductError('unsupported', 'This file could not be displayed in chat.')
    }
    return { outcome, artifacts }
  }

  /**
   * A name without an entry doesn't compile. The arrows read `#reading` and `#changes` when
   * called, because field initializers run before the constructor has set those two.
   */
  #tools: {
    [Name in LocalToolName]: (
      input: ReturnType<(typeof given)[Name]['parse']>,
      call: LocalToolCall,
    ) => Promise<LocalToolOutcome>
  } = {
    file_read: (input, call) => this.#reading.read(input, call),
    file_view_image: (input, call) => this.#reading.viewImage(input, call),
    file_show: (input, call) => this.#reading.show(input, call),
    file_list: (input, call) => this.#reading.list(input, call),
    file_search: (input, call) => this.#reading.search(input, call),
    file_write: (input, call) => this.#changes.write(input, call),
    file_patch: (input, call) => this.#changes.patch(input, call),
    file_move: (input, call) => this.#changes.move(input, call),
    file_delete: (input, call) => this.#changes.delete(input, call),
    file_undo: (input, call) => this.#changes.undo(input, call),
    command_execute: (input, call) => this.#commands.execute(input, call),
  }
}
