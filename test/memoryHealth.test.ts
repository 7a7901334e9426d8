/*
 * Checks and repairs the memory of workspaces on disk, and compares the contents of files before
 * and after. Repairs are asked for by request, singly, as a cleanup or as a choice, or go straight
 * to the repairs object where a test supplies its own write step or interruption. A repair that
 * succeeds leaves a receipt, whose id undo needs. Snapshots from files() show whether an undone,
 * failed or interrupted repair left anything behind, and later steps often build on the state left
 * by earlier ones.
 */
import { execFileSync } from 'node:child_process'
import { readdir, rename, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { Temporal } from 'temporal-polyfill'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { applyResolution, type Resolution } from '../src/health/repairs/applyResolution.ts'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { setFileReplacer } from '../src/shared/node/storage/fileReplacer.ts'
import type { HealthFinding } from '../src/shared/records/memoryHealth.ts'
import { readManifest } from '../src/workspace/readManifest.ts'
import { makeHome } from './support/makeHome.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'
import { startWorkspaceShell } from './support/startWorkspaceShell.ts'

beforeAll(() => {
  // The rules run in a process of their own.
  execFileSync(process.execPath, ['scripts/build.js'])
})

/**
 * The YAML comment and the leading zero would not survive parsing and writing the front matter
 * anew, so they reveal any repair or undo that does not keep the bytes.
 */
const copy = '---\ntitle: Launch # ours\nphone: 0301234567\n---\n\nThe launch.\n'

test('safe cleanup repairs whatever a rule can, and every repair can be undone, byte for byte', async () => {
  // Two journal days lie in month folders without a leading zero. For January 5 the proper place
  // is free, while February 3 has a page there already, with other text.
  const { request, services, files, open, path, write } = await openCheckedWorkspace({
    'Journal/2027/1/2027-01-05.md': '---\ntype: journal\ndate: "2027-01-05"\n---\n\n- Rain\n',
    'Journal/2027/02/2027-02-03.md': '---\ntype: journal\ndate: "2027-02-03"\n---\n\n- Sun\n',
    'Journal/2027/2/2027-02-03.md': '---\ntype: journal\ndate: "2027-02-03"\n---\n\n- Wind\n',
    'Meetings/Board.md': `---\nid: board\ntype: meeting\nstatus: finalized\ndate: "${Temporal.Now.plainDateISO()}"\n---\n\nWe met. [[Launch (imported 1)]]\n`,
    'Notes/Launch.md': copy,
    'Notes/Launch (imported 1).md': copy,
    'Notes/Mine.md':
      '---\nnote: a: b # broken\n---\n\n| [[Launch (imported 1)]] |\n\nSee [[Launch (imported 1)]].\n',
  })
  // Lies in the root of the workspace, beside the vault, and opens a managed block without closing
  // it.
  await writeFile(join(path, 'CLAUDE.md'), '<!-- TAV:MANAGED:START -->\nMine\n')
  await write('Instructions/protocol.md', 'Old rules, and my own')
  // The application follows what other programs write.
  const protocol = () => services.memory.readByPath('Instructions/protocol.md')
  // Reads written, which is declared below; that works because the function is first called after
  // the assignment. Comparing revisions tells the new text from the one the memory held before.
  const isSeen = async () =>
    services.memory.snapshot().some(({ revision }) => revision === written.revision)
  const written = await protocol()
  // Without this wait the check could still work from the protocol as it was before.
  await expect.poll(isSeen).toBe(true)
  // Each index becomes valid but empty JSON, which gives the rebuild of the indexes something to
  // do.
  const indexes = join(path, '.tav/indexes')
  for (const name of await readdir(indexes)) await writeFile(join(indexes, name), '{}')
  // Taken after all the damage is done, since undo has to restore the damaged state and not a tidy
  // one.
  const before = await files()

  await request('health.run', {})
  // Findings without a fixId need a choice and are left out. The route repair is expected twice,
  // once for each misplaced journal page.
  const fixable = (await open()).filter(({ fixId }) => fixId).map(({ fixId }) => fixId)
  expect(fixable.sort()).toEqual([
    'consolidate-exact-duplicates',
    'rebuild-derived-index',
    'regenerate-now',
    'repair-journal-route',
    'repair-journal-route',
    'repair-meeting-breadcrumb',
    'restore-managed-protocol',
  ])
  const cleaned = await request('health.cleanup', {})
  expect(cleaned).toMatchObject({ repairFailed: 0 })
  expect((await open()).filter(({ fixId }) => fixId)).toEqual([])
  // The front matter cannot be parsed and stays as it is, yet the links in the body are repaired.
  // In the table the pipe of the link is escaped, as a bare one would end the cell. The old name
  // stays as the visible label.
  expect((await files())[join(path, 'vault/Notes/Mine.md')]).toBe(
    '---\nnote: a: b # broken\n---\n\n| [[Notes/Launch\\|Launch (imported 1)]] |\n\nSee [[Notes/Launch|Launch (imported 1)]].\n',
  )

  // The newest repair comes first in this list, so going through it in order undoes later changes
  // before those they build on.
  const repairs = await request('health.repairs', {})
  for (const { receiptId, canUndo } of repairs)
    if (canUndo) {
      const { message } = await request('health.undoRepair', { receiptId })
      expect(message).toMatch(/^Undid repair/)
    }
  const after = await files()
  expect(after).toEqual(before)
})

/** A document and its copy, to which so many others link. */
function linkedCopies(links: number) {
  const documents: Record<string, string> = {
    'Notes/Launch.md': copy,
    'Notes/Launch (imported 1).md': copy,
  }
  // The pages link to the copy, not to the original, so combining the two has to rewrite each
  // page. With links = 50 that makes 50 pages and 52 documents.
  for (let index = 0; index < links; index++)
    documents[`Notes/Page ${index}.md`] = `Page ${index} is on [[Launch (imported 1)]].\n`
  return documents
}

test('what the user edited and undid stays so, through settings, restarts and cleanups', async () => {
  const home = await makeHome()
  const first = await openCheckedWorkspace(linkedCopies(2), { home })
  const { request, read, write, services, shell, files } = first
  await request('health.run', {})
  // The fingerprint still names the same finding after the undo and the restart, which is why it
  // can be used again at the end.
  const { fingerprint } = await first.find('memory.content.exact-duplicate')
  const before = await files()
  const repair = await request('health.repair', { fingerprint })
  expect(repair).toMatchObject({ status: 'succeeded' })
  expect(await read('Notes/Page 1.md')).toBe('Page 1 is on [[Notes/Launch|Launch (imported 1)]].\n')

  // Edited after the repair, so putting back the earlier text of this page would lose the user's
  // line.
  const edited = `${await read('Notes/Page 1.md')}Mine.\n`
  await write('Notes/Page 1.md', edited)
  // The undo goes through for the rest and names the page that it left alone.
  const undone = await request('health.undoRepair', { receiptId: repair.receiptId })
  expect(undone.message).toContain('Notes/Page 1.md')
  // Everything is as before the repair except the edited page, which keeps both the new link and
  // the added line.
  const after = { ...before, [join(first.path, 'vault/Notes/Page 1.md')]: edited }
  expect(await files()).toEqual(after)

  const policy = await request('policy.get', {})
  // Changing a setting, quitting and starting anew on the same home shows that what was undone is
  // remembered on disk and not dropped with the old shell.
  await request('policy.update', { ...policy, communicationDailyLimit: 7 })
  await first.quit()
  const second = await startWorkspaceShell(home)
  await second.request('workspace.open', {
    path: first.path,
    workspaceId: (await readManifest(first.path)).workspaceId,
  })
  // The duplicate is back, but since the user undid its repair a cleanup has to pass it over.
  await second.request('health.cleanup', {})
  // The cleanup may renew this generated page, so its text is blanked on both sides of the
  // comparison.
  const now = join(first.path, 'vault/Now.md')
  expect({ ...(await files()), [now]: '' }).toEqual({ ...after, [now]: '' })
  // Asked for again, it is made again.
  expect(await second.request('health.repair', { fingerprint })).toMatchObject({
    status: 'succeeded',
  })
  void [services, shell]
})

test('the original stays, and so does a copy to whose file a text links', async () => {
  // Both pairs are exact duplicates. The index links to the file of one copy with a Markdown link,
  // its space written as %20, and that copy has to stay.
  const { request, files, path } = await openCheckedWorkspace({
    'Notes/Plan.md': '# Plan\n\nGo. [[Now]]\n',
    'Notes/Plan (1).md': '# Plan\n\nGo. [[Now]]\n',
    'Notes/Trip.md': '# Trip\n\nRome. [[Now]]\n',
    'Notes/Trip (1).md': '# Trip\n\nRome. [[Now]]\n',
    'Notes/Index.md': '[the trip](Trip%20(1).md) [[Now]]\n',
  })
  // The user presses the button while the tidy is at work.
  const cleanups = await Promise.all([1, 2].map(() => request('health.cleanup', {})))
  // Which of the two cleanups meets the failure is left open.
  expect(cleanups.some(({ repairFailed }) => repairFailed > 0)).toBe(true)
  // Receipts without a reason vanish through the empty array. One reason in all means that two
  // cleanups did not record the same failure twice.
  const reasons = (await request('health.repairs', {})).flatMap(({ reason }) => reason ?? [])
  expect(reasons).toEqual([expect.stringContaining('Notes/Index.md links to the file of a copy')])
  const notes = Object.keys(await files())
    .filter((name) => name.startsWith(join(path, 'vault/Notes/')) && name.endsWith('.md'))
    .map((name) => basename(name))
  // The copy of Plan is gone and its original kept. Both trips remain, since removing the copy
  // would have broken the link from the index.
  expect(notes).toEqual(['Index.md', 'Plan.md', 'Trip (1).md', 'Trip.md'])
})

test('repairs of one document are undone from the newest on, and none by half', async () => {
  // Index.md links to both copies, so two repairs change the same document, one on top of the
  // other. The first four letters serve as text: "Pier (1)" and "Pier" both give "Pier", which
  // makes them exact duplicates.
  const { request, files, services, find } = await openCheckedWorkspace({
    'Notes/Index.md': '[[Pier (1)]] and [[Quay (1)]]\n',
    ...Object.fromEntries(
      ['Pier', 'Pier (1)', 'Quay', 'Quay (1)'].map((name) => [
        `Notes/${name}.md`,
        `${name.slice(0, 4)} [[Now]]\n`,
      ]),
    ),
  })
  const before = await files()
  await request('health.cleanup', {})
  // Only repairs that moved a copy to the trash count here, which leaves out others such as the
  // renewal of a generated page. They are sorted by time, the oldest first.
  const copies = async () =>
    (await request('health.repairs', {}))
      .filter(({ trashedPaths }) => trashedPaths.length)
      .sort((a, b) => a.occurredAt.localeCompare(b.occurredAt))
  const [older, newer] = await copies()
  expect([older, newer]).toMatchObject([{ canUndo: true }, { canUndo: true }])
  const undo = ({ receiptId }: { receiptId: string }) => request('health.undoRepair', { receiptId })
  const repaired = await files()
  // The newer repair changed Index.md after the older one, so the older cannot be undone yet. The
  // message names the document in question.
  await expect(undo(older!)).rejects.toThrow(/Undo that one first: Notes\/\w+\.md/)
  // The refusal comes before any file is touched.
  expect(await files()).toEqual(repaired)

  await undo(newer!)
  await undo(older!)
  const now = (texts: Record<string, string>) =>
    Object.entries(texts).filter(([path]) => !path.endsWith('Now.md'))
  expect(now(await files())).toEqual(now(before))

  // Either of the two duplicates will do. An explicit request repairs it although the user has
  // undone that repair before.
  const { fingerprint } = await find('memory.content.exact-duplicate')
  const again = await request('health.repair', { fingerprint })
  // With an age of 0 nothing in the trash is young enough to be kept.
  await services.memory.purgeExpiredTrash(0)
  const kept = await files()
  // The two receipts that were undone no longer appear here, so exactly one is left, and its copy
  // is gone for good.
  expect(await copies()).toMatchObject([{ canUndo: false }])
  await expect(undo(again)).rejects.toThrow('the trash was emptied')
  // The link in the index is not put back either, as it would then point to a copy that cannot
  // return.
  expect(await files()).toEqual(kept)
})

test('a repair that fails leaves every document as it was', async () => {
  // Fifty links make the repair long enough to be stopped midway.
  const { request, services, shell, find, files } = await openCheckedWorkspace(linkedCopies(50))
  const { repairs } = shell.workspace.require('health')
  await request('health.run', {})
  const { fingerprint } = await find('memory.content.exact-duplicate')
  const before = await files()

  // This write changes a page but leaves both copies in place, so the finding still holds
  // afterwards and the change is taken back.
  const useless = await repairs.perform({
    fingerprint,
    async write() {
      const page = await services.memory.readByPath('Notes/Page 1.md')
      await services.memory.append(page.id, 'No help', page.revision)
    },
  })
  expect(useless).toMatchObject({
    status: 'rolled-back',
    message: 'The repair did not satisfy its postcondition',
  })
  expect(await files()).toEqual(before)

  // As when the user begins a conversation, which ends the turn of a routine.
  let changes = 0
  // The counter goes up with each call of assertCurrent, and the 101st call throws. The repair
  // then has to take back what it has changed so far.
  const interrupted = await repairs.repair(fingerprint, {
    isChosen: true,
    assertCurrent() {
      changes += 1
      if (changes > 100) throw new ProductError('cancelled', 'The user needs the place.')
    },
  })
  expect(interrupted).toMatchObject({ status: 'rolled-back', message: 'The user needs the place.' })
  // Proves that the interruption came after several changes and not before the first.
  expect(interrupted.mutations.length).toBeGreaterThan(5)
  expect(await files()).toEqual(before)

  // Counts down with each replacement of a file: the 100th brings room to 0 and still succeeds,
  // the 101st brings it to -1 and fails as on a full disk.
  let room = 100
  const isFull = () => {
    room -= 1
    return room < 0
  }
  setFileReplacer({
    async replace(temporary, target) {
      if (isFull()) throw Object.assign(new Error('No space left'), { code: 'ENOSPC' })
      await rename(temporary, target)
    },
  })
  // The replacer is shared by the whole process, so it is put back even if an expectation fails
  // before the end.
  onTestFinished(() => setFileReplacer({ replace: rename }))
  // The status is failed and not rolled-back, because on a full disk the earlier texts cannot be
  // written back either.
  expect(await request('health.repair', { fingerprint })).toMatchObject({ status: 'failed' })
  // Infinity minus one is still Infinity, so from here on each replacement succeeds and recover
  // can finish what the rollback could not.
  room = Number.POSITIVE_INFINITY
  expect(await repairs.recover()).toBe(true)
  expect(await files()).toEqual(before)
  await request('health.run', {})
  // After recovery and a fresh check, the same finding can be repaired in the ordinary way.
  expect(await request('health.repair', { fingerprint })).toMatchObject({ status: 'succeeded' })
})

/**
 * The id stands in two places, one of them followed by a YAML comment, and the text has no final
 * line break. A new id has to replace both and leave the rest alone.
 */
const task = `---
id: call-1
recordRole: obligation
obligation:
  obligationId: call-1 # ours
  text: Call
---
[[Acme Corp]]`

test('what no rule can settle is settled as chosen, and no word of the user is lost', async () => {
  // Acme Corp has no page, while Plan fits two documents, once written in lower case and with a
  // label. The two tasks share one id. Each of these needs a choice that no rule makes.
  const { request, read, write, open, find, shell, services } = await openCheckedWorkspace({
    'Notes/Brief.md': 'Ask [[Acme Corp]] and [[Plan]]. [[plan|It]] is late.\n',
    'Notes/A/Plan.md': '---\nid: a # mine\n---\n\n# Plan\n\nOne\n',
    'Notes/B/Plan.md': '# Plan\n\nTwo\n',
    'Tasks/Call.md': task,
    'Tasks/Call (copy).md': task,
  })
  const { repairs } = shell.workspace.require('health')
  /** What the AI would choose. */
  const choose = ({ fingerprint }: HealthFinding, resolution: Resolution) =>
    repairs.perform({
      fingerprint,
      write: (finding, subjects, tools) => applyResolution(tools, finding, subjects, resolution),
    })
  // The memory is checked by itself as soon as it rests.
  await expect.poll(async () => (await open()).length).toBeGreaterThan(3)

  // A task that a sync program has copied can be ticked off again.
  const doubled = await find('memory.id.duplicate')
  // The target path names the task that keeps its id; the other one gets a new id. The revisions
  // sent along are those the finding was made from.
  expect(
    await request('health.resolve', {
      fingerprint: doubled.fingerprint,
      action: 'resolve-identity',
      targetPath: 'Tasks/Call.md',
      subjects: doubled.subjects.map(({ path, revision }) => ({ path, revision: revision! })),
    }),
  ).toMatchObject({ status: 'succeeded' })
  expect(await read('Tasks/Call.md')).toBe(task)
  const { id } = await services.memory.readByPath('Tasks/Call (copy).md')
  // Both places carry the new id, and nothing else in the copy differs.
  expect(await read('Tasks/Call (copy).md')).toBe(task.replaceAll('call-1', id))

  const ambiguous = await find('memory.link.ambiguous')
  const choice = {
    fingerprint: ambiguous.fingerprint,
    action: 'choose-link-target' as const,
    targetPath: 'Notes/B/Plan.md',
    subjects: ambiguous.subjects.map(({ path, revision }) => ({ path, revision: revision! })),
  }
  // An action that does not fit this finding is rolled back. The right choice then succeeds with
  // the same revisions, so the failed try left the subjects unchanged.
  const other = { ...choice, action: 'combine-copies' as const }
  expect(await request('health.resolve', other)).toMatchObject({ status: 'rolled-back' })
  expect(await request('health.resolve', choice)).toMatchObject({ status: 'succeeded' })
  // Both spellings of the link now name the chosen path, and the words the reader sees, Plan and
  // It, stay the same.
  expect(await read('Notes/Brief.md')).toBe(
    'Ask [[Acme Corp]] and [[Notes/B/Plan|Plan]]. [[Notes/B/Plan|It]] is late.\n',
  )

  // A missing page gets a note in its place, until there is one of its name.
  const missing = await find('memory.link.unresolved')
  const kept = { action: 'preserve-reference' } as const
  expect(await choose(missing, kept)).toMatchObject({ status: 'succeeded' })
  expect(await read('Notes/Brief.md')).toContain('[[Acme Corp]]')
  // Resolved anew on each call, because the answer moves from the placeholder to the real page
  // once that exists. The text of the brief does not change for it.
  const target = async () => {
    const { memory } = services
    return memory.resolveLink('Acme Corp', await memory.readByPath('Notes/Brief.md'))?.path
  }
  expect(await target()).toMatch(/^Notes\/_references\//)
  await write('Projects/Acme Corp.md', 'The client')
  await expect.poll(target).toBe('Projects/Acme Corp.md')

  const alike = await find('memory.content.likely-duplicate')
  // B is merged into A, so A keeps its front matter with the comment, and the text of B follows
  // under a heading that names where it came from.
  const merge = { action: 'merge-related', targetPath: 'Notes/A/Plan.md' } as const
  const merged = await choose(alike, merge)
  expect(merged).toMatchObject({ status: 'succeeded' })
  const plan = await read('Notes/A/Plan.md')
  expect(plan).toMatch(/^---\nid: a # mine\n/)
  expect(plan).toContain('One\n\n\n## Preserved content from Notes/B/Plan.md\n\n# Plan\n\nTwo\n')
  // This link was pointed at B by the earlier choice and has to follow the merge.
  expect(await read('Notes/Brief.md')).toContain('[[Notes/A/Plan|Plan]]')
  await request('health.undoRepair', { receiptId: merged.receiptId })
  expect(await read('Notes/B/Plan.md')).toBe('# Plan\n\nTwo\n')
  // Neither a rule nor the AI does again what the user has undone.
  await expect(choose(alike, merge)).rejects.toThrow('left to you')
})

test('generated files are renewed as often as they become outdated', async () => {
  const { request, read, write, services } = await openCheckedWorkspace({})
  const page = await read('Now.md')
  // One line goes into the midst of the generated text and one to its end, the latter with a line
  // break of its own. Both have to outlast each renewal.
  const mine = ['- Call [[Dana]]', 'Pier 7,\nnot 8']
  const withMine = page.replace('## Active', `${mine[0]}\n\n## Active`)
  await write('Now.md', `${withMine}\n${mine[1]}\n`)
  // The titles come back in turn, so the third round asks for a title that the page has shown
  // before, and it must be renewed all the same.
  for (const title of ['Pier', 'Quay', 'Pier', 'Quay']) {
    await write('Projects/Harbour.md', `---\nstatus: active\n---\n# ${title}\n`)
    const isSeen = () => services.memory.snapshot().some((document) => document.title === title)
    await expect.poll(isSeen).toBe(true)
    expect(await request('health.cleanup', {})).toMatchObject({ repaired: 1, repairFailed: 0 })
    expect(await read('Now.md')).toContain(`|${title}]]`)
    // What the user has jotted down there stays, once.
    expect((await read('Now.md')).split('exceptions._\n')[1]).toBe(`\n${mine.join('\n\n')}\n`)
  }
  // Who goes back to the page as it was keeps it, until there is something new to tell.
  const [renewal] = await request('health.repairs', {})
  // The last round wrote Quay, so undoing it brings back the page that names Pier, though the
  // project is now called Quay.
  await request('health.undoRepair', { receiptId: renewal!.receiptId })
  expect(await request('health.cleanup', {})).toMatchObject({ repaired: 0 })
  expect(await read('Now.md')).toContain('|Pier]]')
  await write('Projects/Ferry.md', '---\nstatus: active\n---\n# Ferry\n')
  await expect
    .poll(() => services.memory.snapshot().some(({ title }) => title === 'Ferry'))
    .toBe(true)
  expect(await request('health.cleanup', {})).toMatchObject({ repaired: 1 })
  expect(await read('Now.md')).toContain('|Ferry]]')
})
