/*
 * Checks the arguments of a browser call before it runs and returns a failure that lists the
 * faults by field. A standalone call is checked directly; a batch is walked action by action, and
 * each action goes back through the same check with a path that marks its place. The batch walk
 * also keeps track of navigation, because a page action may not follow one in the same batch.
 */
import { asMap } from '../../shared/asMap.ts'
import type { ControlledToolFailureRecord } from '../../shared/errors/controlledToolFailure.ts'
import { isBrowserTool, shortToolName } from './browserTools.ts'

/**
 * Also the guard's first advice when the provider itself reports a lost page, so the wording must
 * suit both cases.
 */
export const targetRecovery =
  'Use ToolSearch to discover standalone tabs_context_mcp, navigate and get_page_text. Refresh context once, then navigate separately and read with the returned numeric tabId. Do not repeat the unchanged batch or guess IDs.'

/**
 * Tools that work on a page. They need a tab, apart from standalone navigation to a URL, and may
 * not follow a `navigate` in a batch. For a tool not listed here, any object passes as arguments.
 */
const pageActions = [
  'computer',
  'find',
  'form_input',
  'get_page_text',
  'javascript_tool',
  'navigate',
  'read_console_messages',
  'read_network_requests',
  'read_page',
  'resize_window',
]

type Issue = ControlledToolFailureRecord['issues'][number]

/**
 * What is wrong with the arguments of a browser call; null when nothing is. The extension's own
 * errors for these mistakes read like lost tabs or missing permissions and send the model astray.
 */
export function validateBrowserToolCall(
  toolName: string,
  input: unknown,
): ControlledToolFailureRecord | null {
  if (!isBrowserTool(toolName)) return null
  const issues = findIssues(shortToolName(toolName), input)
  if (issues.length === 0) return null
  return {
    code: 'validation-failed',
    message:
      'Invalid browser tool arguments. This call was not executed; this is not a permission denial.',
    recovery: targetRecovery,
    issues: issues.slice(0, 8),
  }
}

/** `path` leads to the arguments of a call inside a batch; a call of its own has none. */
function findIssues(tool: string, given: unknown, path?: string): Issue[] {
  // Missing arguments and lists both fail here, so the code below can read fields freely.
  const input = asMap(given)
  if (!input) {
    const message = "Expected an object containing the tool's arguments."
    return [{ field: path ?? 'request', message }]
  }
  if (tool !== 'browser_batch') return findArgumentIssues(tool, input, path)
  // A path means that this call already sits in a batch. Refusing it without looking at its own
  // actions keeps the recursion one level deep.
  if (path !== undefined) {
    const message = 'browser_batch cannot be nested. Use standalone tool names inside actions.'
    return [{ field: path, message }]
  }
  return findBatchIssues(input.actions)
}

function findBatchIssues(actions: unknown): Issue[] {
  if (!Array.isArray(actions) || actions.length === 0) {
    const message = 'Expected a nonempty array of {name, input} actions.'
    return [{ field: 'actions', message }]
  }
  // Once set, it holds for the rest of the batch: in `navigate`, `read_page`, `find`, both the
  // second and the third action are reported.
  let navigated = false
  return actions.flatMap((action: unknown, index) => {
    const path = `actions[${index}]`
    const { name, input } = asMap(action) ?? {}
    // Without a name there is no telling which arguments to expect, so the other checks of this
    // action are skipped.
    if (!isFilledText(name)) {
      const message = 'Provide the standalone browser tool name, for example get_page_text.'
      return [{ field: `${path}.name`, message }]
    }
    const issues: Issue[] = []
    if (name.startsWith('mcp__')) {
      const message = 'Use the short tool name, without the MCP server prefix.'
      issues.push({ field: `${path}.name`, message })
    }
    // A prefixed name is reported above but still shortened, so faults in its arguments show up in
    // the same answer.
    const tool = shortToolName(name)
    if (navigated && pageActions.includes(tool)) {
      const message =
        'Navigate separately before reading or acting on the loaded page; then batch those actions if useful.'
      issues.push({ field: path, message })
    }
    // Set after the check, so the first `navigate` does not count against itself. A second one is
    // refused, since `navigate` is a page action too.
    navigated ||= tool === 'navigate'
    return [...issues, ...findIssues(tool, input, `${path}.input`)]
  })
}

function findArgumentIssues(tool: string, input: Record<string, unknown>, path?: string) {
  const issues: Issue[] = []
  // Inside a batch `tabId` becomes `actions[0].input.tabId`; in a standalone call it stays
  // `tabId`.
  const field = (name: string) => (path === undefined ? name : `${path}.${name}`)
  if (tool === 'navigate' && !isFilledText(input.url)) {
    const message = 'Provide the URL to navigate to, or back/forward with a tabId.'
    issues.push({ field: field('url'), message })
  }
  // Only a navigation of its own may leave the tab open: it then takes the session's first one.
  const needsTab =
    tool !== 'navigate' || path !== undefined || input.url === 'back' || input.url === 'forward'
  // A tab that may be left out is still checked when given: `{ url: 'a.example', tabId: 3.5 }` is
  // refused, while the URL alone passes.
  if (pageActions.includes(tool) && (needsTab || 'tabId' in input) && !isTabId(input.tabId)) {
    const message =
      'Use a numeric tabId returned by tab context, tab creation or standalone navigation; not a tabGroupId. Only standalone URL navigation can omit it.'
    issues.push({ field: field('tabId'), message })
  }
  return issues
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && /\S/.test(value)
}

/**
 * Zero is allowed; -1, 3.5 and the text '12' are not. The cast is needed because `isSafeInteger`
 * does not narrow the type.
 */
function isTabId(value: unknown) {
  return Number.isSafeInteger(value) && (value as number) >= 0
}
