import { rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { rewriteCommunicationPreviewRun } from '../../shared/runtime/rewriteCommunicationPreviewRun.ts'
import { toolsForRun } from '../../shared/runtime/toolsForRun.ts'
import { userEvent } from '../../shared/runtime/userEvent.ts'
import { type HookCallback, loadAgentSdk, type Options } from '../agentSdk.ts'
import { buildPromptWithContexts } from '../attachments/buildPromptWithContexts.ts'
import { stageAttachments } from '../attachments/stageAttachments.ts'
import { emitRunEvent } from '../events/emitRunEvent.ts'
import type { MainProcess } from '../MainProcess.ts'
import { postToolUseFailureReceipt, postToolUseReceipt } from '../policy/postToolUseReceipt.ts'
import { attachmentReadPolicy, preToolUsePolicy } from '../policy/preToolUsePolicy.ts'
import { rewriteAccountIdentityRun } from '../policy/rewriteAccountIdentityRun.ts'
import { createProductToolServer } from '../tools/createProductToolServer.ts'
import { AgentRun } from './AgentRun.ts'
import { RunStream } from './RunStream.ts'
import { nativeToolsForRun, runOptions } from './runOptions.ts'
import { sessionExists } from './sessionExists.ts'

/** Each run until its agent is gone, which may be after its end was told. */
export type ActiveRuns = Map<AgentRun, Promise<void>>

interface Needs {
  main: MainProcess
  activeRuns: ActiveRuns
}

/** An agent takes a few seconds to leave; one that saves much, or waits for a server, up to this. */
const leavingTimeMs = 60_000
/** A stopped agent says at once what it has used. One that hangs must not hold up the user. */
const lastWordsMs = 300

/** Runs one request. Never fails: every failure becomes the run's last event. */
export function runAgent(request: RunRequest, executablePath: string, needs: Needs) {
  const run = new AgentRun(
    rewriteCommunicationPreviewRun(rewriteAccountIdentityRun(request)),
    (event) => emitRunEvent(needs.main, event),
  )
  const gone = followAgent(run, executablePath, needs)
  needs.activeRuns.set(run, gone)
  return gone.finally(() => needs.activeRuns.delete(run))
}

export function cancelRun(runId: string, activeRuns: ActiveRuns) {
  for (const run of activeRuns.keys()) if (run.request.runId === runId) run.cancel()
}

async function followAgent(run: AgentRun, executablePath: string, { main, activeRuns }: Needs) {
  const stream = new RunStream(run, main)
  let overdue: NodeJS.Timeout | undefined
  run.abort.signal.addEventListener('abort', () => {
    setTimeout(() => stream.breakOff(), lastWordsMs)
  })
  try {
    await requireSession(run)
    if (run.traits.mode === 'interactive') run.emit(userEvent(run.request))
    run.attachments = await stageAttachments(run.request.contexts, run.abort.signal)
    await sessionLeft(run, activeRuns)
    const agent = await startQuery(run, executablePath, main)
    run.agent = agent
    for await (const message of agent) {
      stream.receive(message)
      if (message.type === 'assistant' || message.type === 'result') clearTimeout(overdue)
      // With the result given, an agent that hangs must not hold up the run.
      if (message.type === 'result') overdue = setTimeout(() => agent.close(), leavingTimeMs)
    }
    stream.finish()
  } catch (failure) {
    stream.breakOff(failure)
  } finally {
    clearTimeout(overdue)
    noteUnknownIdentity(run)
    await removeAttachments(run)
  }
}

/** At the end of the process, which waits for nothing: only the copies of files are left to remove. */
export function abandonRuns(activeRuns: ActiveRuns) {
  for (const { attachments } of activeRuns.keys()) {
    if (attachments) rmSync(attachments.directory, { recursive: true, force: true })
  }
}

/** Comes before the run's first event, so that its caller can begin a new session unseen. */
async function requireSession({ request: { resumeSessionId, workspacePath } }: AgentRun) {
  if (!resumeSessionId || (await sessionExists(resumeSessionId, workspacePath))) return
  throw new ProductError('not-found', 'Claude no longer has this conversation.')
}

/** Two agents in one session would each lose what the other writes. */
async function sessionLeft({ request }: AgentRun, activeRuns: ActiveRuns) {
  const leaving = [...activeRuns].filter(
    ([{ ended, sessionId }]) => ended && sessionId === request.resumeSessionId,
  )
  await Promise.all(leaving.map(([, gone]) => gone))
}

async function startQuery(run: AgentRun, executablePath: string, main: MainProcess) {
  const { request, traits, attachments } = run
  const sdk = await loadAgentSdk()
  // The user may have cancelled while the files were copied.
  run.abort.signal.throwIfAborted()

  const productTools = traits.productToolsOffered ? toolsForRun(request) : []
  run.productTools = productTools.map(({ name }) => `mcp__tav__${name}`)
  run.nativeTools = nativeToolsForRun(run)
  const toolServer =
    productTools.length > 0 ? createProductToolServer(sdk, main, run, productTools) : null
  return sdk.query({
    prompt: buildPromptWithContexts(request, attachments?.paths ?? new Map()),
    options: runOptions(run, executablePath, toolServer, hooksForRun(run, main)),
  })
}

function hooksForRun(run: AgentRun, main: MainProcess): Options['hooks'] {
  const hook = (callback: HookCallback) => [{ hooks: [callback] }]
  if (run.traits.toolFree) {
    return run.nativeTools.includes('Read') ? { PreToolUse: hook(attachmentReadPolicy(run)) } : {}
  }
  return {
    PreToolUse: hook(preToolUsePolicy(run, main)),
    PostToolUse: hook(postToolUseReceipt(run, main)),
    PostToolUseFailure: hook(postToolUseFailureReceipt(run, main)),
  }
}

function noteUnknownIdentity({ traits, succeededReceipts, policyRequests }: AgentRun) {
  if (traits.mode !== 'account-identity' || succeededReceipts > 0) return
  diagnostics.emit('connector.identity', {
    available: false,
    count: policyRequests,
    completedTargets: 0,
  })
}

async function removeAttachments({ attachments }: AgentRun) {
  if (!attachments) return
  await rm(attachments.directory, { recursive: true, force: true }).catch((failure) =>
    recordStorageFailure(failure),
  )
}
