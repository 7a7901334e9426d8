/*
 * Calls the hooks around an agent's tool calls directly, without an agent. `AgentRun` and
 * `MainProcess` are the real ones, and only the other end of the connection is played: it keeps
 * each question in `asked` and settles policy and outcome requests at once, with the test's
 * `answers` laid over the defaults. The functions it answers with share one run, one call counter
 * and one set of judged calls.
 */
import type { HookCallback } from '../../src/agent-worker/agentSdk.ts'
import { MainProcess } from '../../src/agent-worker/MainProcess.ts'
import { isConnectorTool } from '../../src/agent-worker/policy/isConnectorTool.ts'
import {
  postToolUseFailureReceipt,
  postToolUseReceipt,
} from '../../src/agent-worker/policy/postToolUseReceipt.ts'
import { preToolUsePolicy } from '../../src/agent-worker/policy/preToolUsePolicy.ts'
import { AgentRun } from '../../src/agent-worker/run/AgentRun.ts'
import type { ActionReceipt } from '../../src/shared/records/actionPolicy.ts'
import type {
  AgentWorkerOutboundMessage,
  PolicyResponse,
} from '../../src/shared/records/agentWorkerProtocol.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'

type Asked = AgentWorkerOutboundMessage
/**
 * A `receipt` of null means an answer without a receipt, while leaving it out gives a default one.
 */
type Answers = {
  policy?: Partial<PolicyResponse>
  receipt?: Partial<ActionReceipt> | null
}

/** The hooks of one run, with a main process that answers them and keeps what it was asked. */
export function startHookedRun(request: Partial<RunRequest>, answers: Answers = {}) {
  const events: RunEvent[] = []
  const asked: Asked[] = []
  const main = new MainProcess()
  main.connect({
    post(message) {
      const question = message as Asked
      // The greeting asks for nothing, so it is neither kept nor answered.
      if (question.type === 'worker-ready') return
      asked.push(question)
      // Calls are allowed unless the test says otherwise, as with `policy: { allowed: false }`.
      if (question.type === 'policy-request') {
        main.settle({
          type: 'policy-response',
          requestId: question.requestId,
          allowed: true,
          rule: 'standing-authority',
          policyVersion: 'policy-1',
          intent: null,
          receipt: null,
          error: null,
          ...answers.policy,
        })
      } else if (question.type === 'action-outcome-request') {
        // The status follows the question: one that reports an error gets a `failed` receipt,
        // unless the test names a status.
        main.settle({
          type: 'action-outcome-response',
          requestId: question.requestId,
          receipt:
            answers.receipt === null
              ? null
              : makeReceipt({
                  status: question.error === null ? 'succeeded' : 'failed',
                  ...answers.receipt,
                }),
          error: null,
        })
      }
    },
  })
  const run = new AgentRun(
    { runId: 'run', workspaceId: 'workspace', workspacePath: '/work', prompt: 'Hi', ...request },
    (event) => events.push(event),
  )

  // Calls without an id get a new one each time, so a test that follows one call from `before` to
  // `after` must pass the same id to both.
  let calls = 0
  const judged = new Set<string>()
  /** A test of how a call ends need not have it judged first. */
  const made = (toolName: string, id: string) => {
    // A call that `before` has seen keeps what the policy made of it, so a refused one does not
    // become allowed here. Only a connector call with an unseen id is entered as allowed.
    if (!judged.has(id) && isConnectorTool(toolName)) run.allowedCalls.add(id)
    return id
  }
  const use = async (hook: HookCallback, toolName: string, id: string, fields: object) => {
    const input = {
      session_id: 'session',
      transcript_path: '',
      cwd: '/work',
      tool_name: toolName,
      tool_use_id: id,
      ...fields,
    }
    const output = await hook(input as Parameters<HookCallback>[0], id, {
      signal: run.abort.signal,
    })
    // An output without this field becomes undefined, not false.
    return ('hookSpecificOutput' in output && output.hookSpecificOutput) || undefined
  }
  return {
    run,
    events,
    asked,
    /** What the run answers before a call: the decision, its reason and a changed input. */
    async before(toolName: string, input: unknown = {}, id = `call-${++calls}`) {
      // Marked before the hook decides, so a refused call counts as judged too.
      judged.add(id)
      const output = await use(preToolUsePolicy(run, main), toolName, id, {
        hook_event_name: 'PreToolUse',
        tool_input: input,
      })
      // A hook that leaves the decision open fails the test here, instead of giving it an
      // undefined decision.
      if (output?.hookEventName !== 'PreToolUse') throw new Error('No opinion')
      const { permissionDecision, permissionDecisionReason, updatedInput } = output
      // `updatedInput` is there only when the hook changed the input, so a test can compare the
      // whole answer.
      return {
        decision: permissionDecision,
        reason: permissionDecisionReason,
        ...(updatedInput && { updatedInput }),
      }
    },
    after: (toolName: string, result: unknown, id = `call-${++calls}`) =>
      use(postToolUseReceipt(run, main), toolName, made(toolName, id), {
        hook_event_name: 'PostToolUse',
        tool_input: {},
        tool_response: result,
      }),
    failed: (toolName: string, error: string, id = `call-${++calls}`) =>
      use(postToolUseFailureReceipt(run, main), toolName, made(toolName, id), {
        hook_event_name: 'PostToolUseFailure',
        tool_input: {},
        error,
      }),
  }
}

/**
 * The receipt of an action that went well, over which the changes win.
 */
function makeReceipt(changes: Partial<ActionReceipt>): ActionReceipt {
  return {
    schemaVersion: 1,
    receiptId: 'receipt',
    intentFingerprint: '0'.repeat(64),
    status: 'succeeded',
    providerOperationId: null,
    evidenceHash: null,
    reconciliationState: 'not-needed',
    policyVersion: 'policy-1',
    occurredAt: '2030-05-01T08:00:00Z',
    message: 'Done',
    ...changes,
  }
}
