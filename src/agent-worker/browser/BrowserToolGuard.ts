/*
 * Follows the browser calls of one run from check to outcome. A call is first checked for
 * malformed arguments, and a refused one is remembered by id so that its later error is passed
 * over. Errors of the remaining browser calls are sorted into a kind and answered with JSON advice
 * for the model. Two flags carry over between calls and make the advice on a lost page firmer once
 * a refresh has not helped, so outcomes must be reported in the order in which they happen.
 */
import { asMap } from '../../shared/asMap.ts'
import type { ControlledToolFailureRecord } from '../../shared/errors/controlledToolFailure.ts'
import type { ToolCall } from '../policy/toolRules.ts'
import { isBrowserTool, shortToolName } from './browserTools.ts'
import {
  type BrowserFailureKind,
  browserErrorText,
  classifyBrowserFailure,
} from './classifyBrowserFailure.ts'
import { targetRecovery, validateBrowserToolCall } from './validateBrowserToolCall.ts'

type OnRejected = (call: ToolCall, failure: ControlledToolFailureRecord) => void

/**
 * Refuses malformed browser calls of one run, and tells the model what a browser failure means and
 * what to do next, so that it neither repeats a call blindly nor guesses at lost tabs.
 */
export class BrowserToolGuard {
  /**
   * Called once for each refusal, with the same failure object that `before` returns.
   */
  #onRejected: OnRejected
  /**
   * Ids of refused calls. They stay for the life of the guard, so a reused id would silence
   * feedback on a later call.
   */
  #rejected = new Set<string>()
  /** A page was not found, and none has been read since. */
  #targetUnresolved = false
  /** Since then the model has asked which tabs there are. */
  #contextRefreshed = false

  constructor(onRejected: OnRejected) {
    this.#onRejected = onRejected
  }

  /** Why the call must not run, or null. */
  before(call: ToolCall) {
    // Tools outside the browser get null here too, so calls of any tool may be passed in.
    const failure = validateBrowserToolCall(call.toolName, call.input)
    if (!failure) return null
    this.#rejected.add(call.id)
    this.#onRejected(call, failure)
    return failure
  }

  /** What to tell the model beside the result of a call; null for nothing. */
  after(call: ToolCall, result: unknown) {
    if (!this.#isJudged(call)) return null
    // A result can carry an error although the call itself returned. Such a call was not
    // interrupted, hence the `false` below.
    const error = browserErrorText(result)
    if (error !== null) return this.#explain(call, classifyBrowserFailure(error, false))
    this.#noteSuccess(call)
    return null
  }

  /** What to tell the model beside the error of a call; null for nothing. */
  failed(call: ToolCall, error: string, interrupted: boolean) {
    if (!this.#isJudged(call)) return null
    return this.#explain(call, classifyBrowserFailure(error, interrupted))
  }

  /**
   * A refused call already got its list of issues. Explaining its error as well would tell the
   * model that the provider had attempted the call.
   */
  #isJudged({ id, toolName }: ToolCall) {
    return isBrowserTool(toolName) && !this.#rejected.has(id)
  }

  #noteSuccess({ toolName, input }: ToolCall) {
    const tool = shortToolName(toolName)
    if (tool === 'tabs_context_mcp') {
      // A refresh counts only while a page is lost. Refresh, then loss gives the ordinary advice;
      // loss, refresh, loss gives the firmer one. This also keeps `#contextRefreshed` from being
      // true while `#targetUnresolved` is false.
      this.#contextRefreshed = this.#targetUnresolved
    } else if (readsPage(tool) || (tool === 'browser_batch' && batchReadsPage(input))) {
      // Only a successful read shows that the target resolves again. A click or navigation that
      // succeeds leaves both flags as they are.
      this.#targetUnresolved = false
      this.#contextRefreshed = false
    }
  }

  #explain({ toolName }: ToolCall, kind: BrowserFailureKind) {
    const isBatch = shortToolName(toolName) === 'browser_batch'
    // Advice on a lost page depends on the flags and is built each time; the other kinds have
    // fixed texts.
    const failure =
      kind === 'target-unresolved'
        ? this.#targetFailure(isBatch)
        : { ...failures[kind], issues: [] }
    if (kind === 'target-unresolved') this.#targetUnresolved = true
    // For a standalone call `isBatch` is false, and spreading false adds no `batch` key.
    return JSON.stringify({
      source: 'Tavrin browser feedback',
      kind,
      failure,
      execution:
        'Provider execution was attempted; effects are not established by this error. No automatic retry was made.',
      ...(isBatch && {
        batch:
          'The batch stops at its first error. Earlier actions may already have run. Inspect current state before repeating any action; never replay a possibly completed submission or other consequential action.',
      }),
    })
  }

  #targetFailure(isBatch: boolean): ControlledToolFailureRecord {
    // Starts from the same advice that malformed calls get.
    let recovery = targetRecovery
    // The flag is not cleared here. After a refresh, a failed batch is sent to standalone tools,
    // and if the standalone call fails too, the model is told to stop.
    if (this.#contextRefreshed) {
      recovery = isBatch
        ? 'Context was already refreshed. Discover and use standalone navigate, then standalone get_page_text with the returned tabId. Do not repeat the batch or create more tab groups.'
        : 'The target is still unresolved after a context refresh and standalone call. Stop this retry loop and report the observed failure, without guessing its cause or claiming page access.'
    }
    const message =
      'The browser could not resolve the page target. This does not prove that a tab was deleted, that the bridge dropped it, or that site access was denied.'
    return { code: 'not-found', message, recovery, issues: [] }
  }
}

/**
 * The key type leaves out only the kind that `#targetFailure` handles, so a new failure kind does
 * not compile until it has a text here.
 */
const failures: Record<
  Exclude<BrowserFailureKind, 'target-unresolved'>,
  Pick<ControlledToolFailureRecord, 'code' | 'message' | 'recovery'>
> = {
  'permission-denied': {
    code: 'policy-blocked',
    message: 'The browser reported an access or permission denial.',
    recovery:
      "Follow the provider's stated restriction. Request only the specific missing access; do not retry through another route to bypass it.",
  },
  disconnected: {
    code: 'runtime-unavailable',
    message: 'The browser connection is unavailable.',
    recovery:
      'Check list_connected_browsers once. Do not silently switch browsers or accounts. If still disconnected, report that the browser connection must be restored before continuing.',
  },
  'classification-failed': {
    code: 'internal',
    message: 'The browser action hit an internal connector classification failure.',
    recovery:
      'Do not ask the user to enable broader browser writes or substitute a more privileged tool. Report the classification failure; existing authority has not changed.',
  },
  'invalid-arguments': {
    code: 'validation-failed',
    message: 'The provider rejected the browser call shape.',
    recovery:
      'Discover the standalone tool schema with ToolSearch and correct the indicated arguments. Navigate separately before reading the loaded page. Do not repeat the same malformed batch.',
  },
  cancelled: {
    code: 'cancelled',
    message: 'The browser call was interrupted.',
    recovery:
      'Do not retry an interrupted action automatically. Check current state if the user asks to continue.',
  },
  unknown: {
    code: 'uncertain-outcome',
    message: 'The browser call failed for an unclassified reason.',
    recovery:
      'Use the original provider error as evidence. Inspect current state before deciding whether another call is useful. Do not infer a permission or tab-lifecycle failure, or repeat the same call blindly.',
  },
}

/**
 * Takes `unknown` because the names inside a batch come straight from the call's input.
 */
function readsPage(tool: unknown) {
  return tool === 'get_page_text' || tool === 'read_page'
}

/**
 * One reading action is enough: `navigate` followed by `read_page` would count. Names are compared
 * in their short form, since `before` refuses batches that use prefixed ones.
 */
function batchReadsPage(input: unknown) {
  const actions = asMap(input)?.actions
  return Array.isArray(actions) && actions.some((action) => readsPage(asMap(action)?.name))
}
