/*
 * Plays made-up browser results to the guard and reads the advice it returns. The first test walks
 * one guard through losing, refreshing and reading pages, so its steps depend on their order. The
 * others check the warning on failed batches and the silence after a refused call.
 */
import { expect, test, vi } from 'vitest'
import { BrowserToolGuard } from './BrowserToolGuard.ts'

/**
 * The id is the tool name, so two calls of one tool share an id within a test.
 */
const call = (tool: string, input: unknown = {}) => ({
  id: tool,
  toolName: `mcp__claude-in-chrome__${tool}`,
  input,
})
const lostTab = { isError: true, content: 'No tab available' }

function startGuard() {
  const onRejected = vi.fn()
  const guard = new BrowserToolGuard(onRejected)
  // `after` returns JSON text or null; the `{}` turns null into an undefined recovery instead of
  // an error.
  const recovery = (tool: string) =>
    JSON.parse(guard.after(call(tool), lostTab) ?? '{}').failure?.recovery
  return { guard, onRejected, recovery }
}

test('a page that stays lost after a look at the tabs ends the search; a read page begins anew', () => {
  const { guard, recovery } = startGuard()
  const refresh = () => guard.after(call('tabs_context_mcp'), 'Tab 1')

  // No page is lost yet, so this look at the tabs does not count as a refresh and the next failure
  // still gets the first advice.
  refresh()
  expect(recovery('find')).toMatch(/^Use ToolSearch to discover/)
  expect(recovery('find')).toMatch(/^Use ToolSearch to discover/)
  refresh()
  expect(recovery('browser_batch')).toMatch(/^Context was already refreshed/)
  expect(recovery('find')).toMatch(/^The target is still unresolved/)

  // A batch that read a page clears the lost state just as a standalone read does.
  guard.after(call('browser_batch', { actions: [{ name: 'read_page' }] }), 'Welcome')
  expect(recovery('find')).toMatch(/^Use ToolSearch to discover/)
  refresh()
  guard.after(call('get_page_text'), 'Welcome')
  expect(recovery('find')).toMatch(/^Use ToolSearch to discover/)
})

test('a failed batch warns that part of it may have happened', () => {
  const { guard } = startGuard()
  const feedback = guard.failed(call('browser_batch'), 'Access denied', false)
  expect(JSON.parse(feedback!)).toEqual({
    source: 'Tavrin browser feedback',
    kind: 'permission-denied',
    failure: {
      code: 'policy-blocked',
      message: 'The browser reported an access or permission denial.',
      recovery: expect.stringMatching(/^Follow the provider's stated restriction/),
      issues: [],
    },
    execution: expect.any(String),
    batch: expect.stringMatching(/^The batch stops at its first error/),
  })
})

test('a malformed call is refused with its faults and gets no further feedback', () => {
  const { guard, onRejected } = startGuard()
  // The empty input lacks the `tabId` that `read_page` needs.
  const malformed = call('read_page')
  const failure = guard.before(malformed)
  expect(failure).toMatchObject({ code: 'validation-failed', issues: [{ field: 'tabId' }] })
  expect(onRejected.mock.calls).toEqual([[malformed, failure]])
  expect(guard.failed(malformed, 'Denied by a hook', false)).toBeNull()
})
