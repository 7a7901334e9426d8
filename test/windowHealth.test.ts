/*
 * Follows findings on the Memory Health page from files written straight into the vault to their
 * settlement. The first test goes through one window in a fixed order: a duplicate id, a
 * dismissal, a cleanup with its undo, a broken check and the policy, each step relying on the
 * findings that the earlier ones left. The second has the AI judge two notes, with a prepared
 * reply for each. Results are checked on screen and, where the screen could be ahead of what is
 * stored, also through `invoke`.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { findProcesses } from './support/findProcesses.ts'
import { asksForJudgments, judgeFindings, patch } from './support/judgeFindings.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

/**
 * Two files get exactly this text, which gives the finding `Byte-equivalent` that the cleanup
 * settles and the undo brings back.
 */
const copy = '---\ntitle: Launch\n---\n\nThe launch is on Friday.\n'

test('findings are understood, settled, dismissed and brought back, and repairs undone', async () => {
  const home = await makeHome()
  const { page, invoke, path } = await openWorkspaceWindow(home)
  // Besides the two equal files, Ada and Bob share the id `same`, and Ada links to a page that
  // does not exist. Each of the later steps takes up one of these findings.
  const documents = {
    'Notes/Launch.md': copy,
    'Notes/Launch (imported 1).md': copy,
    'People/Ada.md': '---\nid: same\n---\n\nAda knows [[Nobody]].\n',
    'People/Bob.md': '---\nid: same\n---\n\nBob\n',
  }
  for (const [name, text] of Object.entries(documents))
    await writeFile(join(path, 'vault', name), text)
  // The files are written without the app's help, so the test waits until the list of memories has
  // grown before it opens the page.
  await expect.poll(async () => (await invoke('memory.list', {})).length).toBeGreaterThan(7)

  const button = (name: string | RegExp) => page.getByRole('button', { name })
  const findings = page.getByRole('list', { name: 'Findings' })
  const details = page.getByRole('complementary', { name: 'Finding details' })
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Health' }).click()
  await page.getByRole('heading', { name: '1 priority issue' }).waitFor()

  // Two files with one id: the user says which one keeps it.
  await findings.getByRole('button', { name: /Duplicate stable memory ID/ }).click()
  // Nothing is chosen beforehand: the button stays disabled until the user has said which file
  // keeps the id.
  expect(await button('Resolve identity').isDisabled()).toBe(true)
  await details.getByText('Compare the two').click()
  await details.getByText('Ada knows [[Nobody]].').waitFor()
  await page.getByRole('radio', { name: 'People/Ada.md' }).click()
  await details.getByText('Ada knows Nobody.').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  await button('Resolve identity').click()
  await page.getByText('No priority issues').waitFor()
  // The id alone is asked for, so the path in the answer shows which of the two files owns it now.
  expect((await invoke('memory.read', { documentId: 'same' })).path).toBe('People/Ada.md')

  // What the user does not want to see again, and then does.
  await page.getByText('All issues').click()
  await findings.getByRole('button', { name: /Missing memory: Nobody/ }).click()
  await details.getByText('Dismiss this finding').click()
  await details.getByRole('textbox', { name: 'Exception reason' }).fill('He has no page')
  // Enter is pressed on the button instead of a click, because the focus after it is what the next
  // check is about.
  await button('Create exact exception').press('Enter')
  await details.getByText('Select evidence').waitFor()
  // Whoever works by keyboard goes on with the next one.
  const focused = () => page.evaluate(() => document.activeElement?.closest('ul')?.ariaLabel)
  // Outside a list `focused` gives undefined, so the poll goes on until the focus has arrived
  // among the findings.
  await expect.poll(focused).toBe('Findings')
  await page.getByRole('tab', { name: 'Dismissed 1' }).click()
  await findings.getByRole('button', { name: /Nobody/ }).click()
  await details.getByText('Excepted by user: He has no page').waitFor()
  await button('Show this finding again').click()
  // The name must be exact here, since `Dismissed` would otherwise also match `Dismissed 1`, the
  // tab before its count has gone.
  await page.getByRole('tab', { name: 'Dismissed', exact: true }).waitFor()
  await page.getByRole('tab', { name: /Issues/ }).click()
  await findings.getByRole('button', { name: /Nobody/ }).waitFor()

  await button('Run safe cleanup').click()
  await page.getByText('Completed changes are in Recent repairs.').waitFor()
  await findings.getByRole('button', { name: /Byte-equivalent/ }).waitFor({ state: 'detached' })
  await page.getByText('Recent repairs', { exact: true }).click()
  await page
    .getByRole('listitem')
    .filter({ hasText: 'Notes/Launch.md' })
    .getByRole('button', { name: /Undo repair from/ })
    .click()
  // The undo puts the second copy back, so the same finding must turn up again; the last check
  // below relies on it too.
  await findings.getByRole('button', { name: /Byte-equivalent/ }).waitFor()

  // A check that fails says so, and the next one works, also without what was kept of the last.
  const check = async () => {
    await button('More Memory Health actions').click()
    await page.getByRole('menuitem', { name: 'Run scan' }).click()
  }
  const [worker] = findProcesses(home, 'Tavrin Memory Health')
  // A stopped process cannot finish the scan, so the text about the snapshot stays long enough to
  // be seen. SIGKILL also ends a process that is stopped.
  process.kill(worker!, 'SIGSTOP')
  await check()
  await page.getByText('Preparing memory snapshot').waitFor()
  process.kill(worker!, 'SIGKILL')
  const degraded = page.getByRole('alert').filter({ hasText: 'Memory Health is degraded' })
  await degraded.waitFor()
  const health = join(path, '.tav/health')
  const [device] = await readdir(health)
  // The database is overwritten only after the worker has been killed. What is left is no database
  // at all, and the next check must manage with that.
  await writeFile(join(health, device!, 'health.sqlite'), 'No database')
  // Reading memories must go on working while the health check is down.
  expect((await invoke('memory.read', { documentId: 'same' })).path).toBe('People/Ada.md')
  await check()
  await degraded.waitFor({ state: 'detached' })
  await findings.getByRole('button', { name: /Byte-equivalent/ }).waitFor()

  // The settings say how far all this may go, and the page leads there.
  const { memoryMaintenance, ...policy } = await invoke('policy.get', {})
  // Only the mode changes; the rest of the policy is sent back as it was read.
  const observing = { ...memoryMaintenance, mode: 'observe' as const }
  await invoke('policy.update', { ...policy, memoryMaintenance: observing })
  await button('Run safe cleanup').click()
  await button('Open Settings').click()
  await page.getByRole('button', { name: /^Observe/, pressed: true }).waitFor()
  await button(/^Maintain/).click()
  await page.getByRole('button', { name: /^Maintain/, pressed: true }).waitFor()
  const mode = async () => (await invoke('policy.get', {})).memoryMaintenance.mode
  // The pressed button shows what the window believes, while this asks for the stored policy,
  // which may follow a moment later.
  await expect.poll(mode).toBe('maintain')
})

test('the user has the AI judge a finding at once, is told what became of it, and goes on', async () => {
  // Claude begins without an account, so the first `Review now` leads to the sign-in instead of a
  // judgment.
  const agents = await startAgents({ claude: { account: null } })
  // The reply depends on the path of the finding: Harbor gets a change that closes it, while Quay
  // gets only a reason and no operation.
  agents.when(asksForJudgments, ({ prompt }) =>
    JSON.stringify(
      judgeFindings(prompt, (finding) =>
        finding.subject.path.endsWith('Harbor.md')
          ? { operations: [patch(finding, { status: 'closed' })] }
          : { rationale: 'Only you know whether the quay is done.' },
      ),
    ),
  )
  const { page, invoke, path } = await openWorkspaceWindow(await makeHome(), { agents })
  for (const name of ['Harbor', 'Quay']) {
    // Each note contradicts itself, active in its header and closed in its text, which makes the
    // two findings under `Review 2`. The link names the note itself, so it has a target.
    const text = `---\nstatus: active\n---\n\n## Status\n\nThis project is closed.\n\n[[${name}]]\n`
    await writeFile(join(path, `vault/Notes/${name}.md`), text)
  }
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Health' }).click()
  await page.getByRole('tab', { name: 'Review 2' }).click()
  await button(/Structured status.*Harbor/).click()
  await button('Review now').click()
  const dialog = page.getByRole('dialog', { name: 'Connect Claude' })
  await dialog.getByRole('button', { name: 'Connect Claude' }).click()
  await dialog.getByRole('button', { name: 'Open sign-in page' }).waitFor()
  // The sign-in is completed only after the dialog offers its page, when the window is waiting for
  // it.
  agents.signIn('claude')
  await dialog.waitFor({ state: 'hidden' })

  // The cleanup that waits until the user is away keeps nobody from beginning now.
  const waiting = async () => (await invoke('routines.queue', {})).queued.length
  await expect.poll(waiting).toBeGreaterThan(0)
  // The first press was used up by the sign-in, so the review is asked for once more, now with
  // work waiting in the queue.
  await button('Review now').click()
  await page.getByText('The AI has settled this.').waitFor()
  await button(/Structured status.*Quay/).click()
  await button('Review now').click()
  await page.getByText('Only you know whether the quay is done.').waitFor()
})
