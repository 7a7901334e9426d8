/*
 * Runs the hooks that follow a tool call and checks three things: what they return to the model,
 * what they ask of the main process (`asked`) and which events the run emits (`events`). `before`,
 * `after` and `failed` stand for the moments around a call, and their last argument is the id that
 * ties them together. The cases cover connectors, native and product tools, refused calls, the
 * browser and results saved to files.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startHookedRun } from '../../../test/support/startHookedRun.ts'

const search = 'mcp__claude_ai_Gmail__search_threads'
const browser = { allowedConnectorTools: ['mcp__claude-in-chrome__*'] }
const navigate = 'mcp__claude-in-chrome__navigate'

test('each outcome of a source is recorded', async () => {
  const { run, after, failed, asked, events } = startHookedRun({})
  expect(await after(search, { threads: [] }, 'a')).toBeUndefined()
  expect(await failed(search, 'Timed out', 'b')).toBeUndefined()
  expect(asked).toMatchObject([
    { toolCallId: 'a', toolName: search, output: { threads: [] }, error: null },
    { toolCallId: 'b', toolName: search, output: null, error: 'Timed out' },
  ])
  expect(events).toMatchObject([
    { type: 'receipt', receipt: { status: 'succeeded' } },
    { type: 'receipt', receipt: { status: 'failed' } },
  ])
  // Both outcomes leave a receipt, but only the successful one is counted.
  expect(run.succeededReceipts).toBe(1)
})

test("the ends of the product's and the provider's own tools are told without a receipt", async () => {
  const { run, after, failed, asked, events } = startHookedRun({})
  // Membership in these two lists makes the hooks tell the end of a call themselves, as no receipt
  // will.
  run.nativeTools = ['ToolSearch', 'WebSearch']
  run.productTools = ['mcp__tav__memory_read']
  await after('WebSearch', 'Results')
  await failed('WebSearch', 'Offline')
  await after('mcp__tav__memory_read', 'A memory')
  await failed('mcp__tav__memory_read', 'No such memory')
  // The first search also finds a connector tool, the second only one of the product's own. The
  // filter takes out `mcp__tav__` names, so the single observation expected below comes from the
  // first search and names one tool.
  await after('ToolSearch', { matches: ['mcp__tav__memory_read', search] })
  await after('ToolSearch', { matches: ['mcp__tav__memory_read'] })
  expect(events).toMatchObject([
    { type: 'tool', toolName: 'WebSearch', phase: 'completed' },
    { type: 'tool', toolName: 'WebSearch', phase: 'failed' },
    { type: 'tool', toolName: 'mcp__tav__memory_read', phase: 'completed' },
    { type: 'tool', toolName: 'mcp__tav__memory_read', phase: 'failed' },
    { type: 'tool', toolName: 'ToolSearch', phase: 'completed', evidenceRole: 'control' },
    { type: 'tool', toolName: 'ToolSearch', phase: 'completed', evidenceRole: 'control' },
  ])
  expect(asked).toMatchObject([
    { type: 'connector-observation', observation: { source: 'tool-search', toolNames: [search] } },
  ])
})

// No connector is selected for this briefing, so both calls are refused beforehand. `ToolSearch`
// is a native tool, whose end the failure hook tells as well, yet each call may show just one
// `failed` event.
test('what the run kept from another account has failed, and leaves no receipt', async () => {
  const { run, before, failed, asked, events } = startHookedRun({ mode: 'daily-briefing' })
  run.nativeTools = ['ToolSearch']
  await before(search, {}, 'read')
  await before('ToolSearch', { query: search }, 'search')
  await failed(search, 'Denied', 'read')
  await failed('ToolSearch', 'Denied', 'search')
  expect(asked).toEqual([])
  expect(events).toMatchObject([
    { type: 'tool', toolCallId: 'read', phase: 'failed' },
    { type: 'tool', toolCallId: 'search', phase: 'failed', evidenceRole: 'control' },
  ])
})

test('a browser error is recorded as a failure and explained to the model', async () => {
  const { before, after, failed, asked, events } = startHookedRun(browser)
  // The browser can return normally and still report an error inside its result. The hook for
  // returned calls must find it there, or the receipt would count a lost tab as a success.
  const lost = { isError: true, content: 'Tab not found' }
  expect(await after(navigate, lost)).toEqual({
    hookEventName: 'PostToolUse',
    additionalContext: expect.stringContaining('"kind":"target-unresolved"'),
  })
  expect(await failed(navigate, 'Access denied')).toEqual({
    hookEventName: 'PostToolUseFailure',
    additionalContext: expect.stringContaining('"kind":"permission-denied"'),
  })
  expect(asked).toMatchObject([{ error: 'Tab not found' }, { error: 'Access denied' }])
  expect(events).toMatchObject([
    { type: 'receipt', receipt: { status: 'failed' } },
    { type: 'tool', toolName: navigate, phase: 'failed' },
    { type: 'receipt', receipt: { status: 'failed' } },
  ])

  // Without a `url` the call is refused before it is made. Its failure therefore asks for no third
  // receipt and gives the model no further advice.
  await before(navigate, {}, 'malformed')
  expect(await failed(navigate, 'Denied', 'malformed')).toBeUndefined()
  expect(asked).toHaveLength(2)
  expect(events.at(-1)).toMatchObject({ targetLabel: 'Invalid browser arguments: url' })
})

test('the model and the receipt get a result whole that was saved to a file', async () => {
  const home = await mkdtemp(join(tmpdir(), 'home-'))
  // The home folder comes from `HOME` or, on Windows, from `USERPROFILE`, so both point to the
  // temporary one. The third variable is unset so that a setting on the developer's machine can't
  // interfere.
  vi.stubEnv('HOME', home)
  vi.stubEnv('USERPROFILE', home)
  vi.stubEnv('CLAUDE_CONFIG_DIR', undefined)
  try {
    const folder = join(home, '.claude', 'projects', 'work', 'tool-results')
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, 'mail.txt'), 'All threads')
    const { after, asked } = startHookedRun({})
    // The notice begins with `Error:` although the call succeeded. The receipt must get the file's
    // text and a null error.
    const notice = `Error: result (90,000 characters) exceeds maximum allowed tokens. Output has been saved to ${join(folder, 'mail.txt')}`
    expect(await after(search, notice)).toEqual({
      hookEventName: 'PostToolUse',
      updatedToolOutput: 'All threads',
    })
    expect(asked).toMatchObject([{ output: 'All threads', error: null }])
  } finally {
    // Done in `finally`, so that a failed expectation leaves neither the changed variables nor the
    // folder behind.
    vi.unstubAllEnvs()
    await rm(home, { recursive: true })
  }
})

// The receipt is awaited before anything is emitted, so a bad one rejects the hook and leaves no
// event.
test('without a receipt the hook fails', async () => {
  const { after, events } = startHookedRun({}, { receipt: null })
  await expect(after(search, 'Threads')).rejects.toThrow(/^Invalid action receipt/)
  expect(events).toEqual([])
})
