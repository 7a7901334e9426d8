/*
 * Lets a scripted AI judge findings about the memory and checks what becomes of its answers.
 * judgeFindings builds an answer from the prompt, finding by finding, and the tidy examines it
 * before a document changes. wholePass makes the request for one tidy, and keepStages lets saved
 * answers outlast it where a test runs two. The AI answers wrongly, greedily or too late, or is
 * refused; the tests then compare the texts of files, the counts in the result and how often and
 * in what way it was asked.
 */
import { execFileSync } from 'node:child_process'
import { join, relative } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import type { MaintenanceRequest } from '../src/routines/memory/MemoryMaintenance.ts'
import { RetryAllowance } from '../src/runtime/stages/RetryAllowance.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import {
  type Answer,
  type AskedFinding,
  asksForJudgments,
  type Evidence,
  judgeFindings,
  patch,
} from './support/judgeFindings.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/** A note whose text says that what its front matter calls active has ended. */
const endedNote = (name: string) =>
  `---\nstatus: active # since May\nphone: 0301234567\nowner: Mara\n---\n\n# ${name}\n\n## Status\n\nThis project is closed.\n\nSee [[Hub]].\n`
/**
 * Has two status sections, of which the second is current. They may be folded into one, but each
 * of their lines has to remain somewhere and none may be added.
 */
const stackedNote = (name: string) =>
  `---\nstatus: active\n---\n\n# ${name}\n\n## Status\n\nWaiting for Acme.\n\n## Current status\n\nSigned. See [[Hub]].\n`

/**
 * The right answers and many of the wrong ones set this same value, so a refusal must come from
 * what else is wrong with the answer.
 */
const ended = { status: 'closed' }

/** Each answer is about a note of its own, which must stay as it is. */
const wrongAnswers: Record<string, (finding: AskedFinding) => Answer | Answer[]> = {
  'unknown evidence': (finding) => ({
    operations: [patch(finding, ended)],
    evidenceIds: ['e-1', 'e-99'],
  }),
  'an old revision': (finding) => ({
    operations: [patch(finding, ended, { expectedRevision: 'a'.repeat(64) })],
  }),
  'two operations': (finding) => ({
    operations: [patch(finding, ended), patch(finding, ended)],
  }),
  'left out': () => [],
  'judged twice': (finding) => [{}, { operations: [patch(finding, ended)] }],
  // The change itself is right; medium confidence alone keeps it from being made.
  unsure: (finding) => ({ operations: [patch(finding, ended)], confidence: 'medium' }),
  'another field': (finding) => ({
    operations: [patch(finding, { ...ended, owner: 'Zoe' })],
  }),
  'an unknown status': (finding) => ({ operations: [patch(finding, { status: 'finished' })] }),
  'no subject': (finding) => ({
    operations: [patch(finding, ended, { documentId: 'hub' })],
  }),
  'moved away': ({ subject: { documentId, revision: expectedRevision } }) => ({
    operations: [{ type: 'move', documentId, destination: 'Archive/Gone.md', expectedRevision }],
  }),
  'a choice for another rule': ({ subject: { path, revision } }) => ({
    operations: [
      { type: 'resolve', action: 'merge-related', targetPath: path, targetRevision: revision },
    ],
  }),
  'harmless, with a change': (finding) => ({
    judgment: 'benign',
    operations: [patch(finding, ended)],
  }),
  'stacked, with an invented line': (finding) => ({
    operations: [
      patch(
        finding,
        {},
        { markdown: '## Status\n\nWaiting for Acme.\nPaid.\nSigned. See [[Hub]].' },
      ),
    ],
  }),
}

/** A request of the daily tidy that sets no limits. */
const wholePass = (changes: Partial<MaintenanceRequest> = {}): MaintenanceRequest => ({
  reuseWithinHours: 0,
  candidateLimit: 48,
  deadlineAt: Date.now() + 3_600_000,
  // Gives the current time at each call, while the deadline is fixed when the request is built,
  // 3,600,000 ms or one hour ahead.
  now: () => new Date(),
  retries: new RetryAllowance(),
  signal: new AbortController().signal,
  // No one asks for the place, so the pass is not cut short.
  yieldRequested: async () => false,
  onProgress() {},
  stages: { read: async () => null, write: async () => {} },
  ...changes,
})

/** What one tidy saves for the next. */
function keepStages(): MaintenanceRequest['stages'] {
  // Lives as long as the returned object. Two passes share answers if both are given the same
  // stages; by default wholePass finds null for each key and keeps nothing.
  const saved = new Map<string, string>()
  return {
    read: async (key) => saved.get(key) ?? null,
    write: async (key, value) => void saved.set(key, value),
  }
}

test('no wrong answer of the AI changes a file, and the right ones beside them do', async () => {
  const agents = await startAgents()
  // The keys double as file names, which lets the scripted AI find the answer that belongs to a
  // finding by the path of its subject.
  const names = Object.keys(wrongAnswers)
  const documents = Object.fromEntries(
    names.map((name) => [
      `Notes/${name}.md`,
      (name.startsWith('stacked') ? stackedNote : endedNote)(name),
    ]),
  )
  // The hub has a fixed id because one wrong answer tries to change it in place of its subject.
  // That is why it is compared along with the other notes below.
  const { files, read, shell, path } = await openCheckedWorkspace(
    {
      ...documents,
      'Notes/Hub.md': '---\nid: hub\n---\n\n[[Right]]\n',
      'Notes/Right.md': endedNote('Right'),
      'Notes/Right stacked.md': stackedNote('Right stacked'),
    },
    { agents },
  )
  agents.when(asksForJudgments, ({ prompt }) => {
    const answer = judgeFindings(prompt, (finding) => {
      // Cuts off folder and extension: "Notes/unsure.md" becomes "unsure".
      const name = finding.subject.path.slice('Notes/'.length, -'.md'.length)
      if (name === 'Right') return { operations: [patch(finding, ended, { markdown: 'Invented' })] }
      if (name === 'Right stacked')
        return {
          operations: [
            patch(finding, {}, { markdown: '## Current status\n\nSigned. See [[Hub]].' }),
          ],
        }
      // Findings about any other document give undefined here.
      return wrongAnswers[name]?.(finding)
    })
    // Words before and after the JSON must not keep the answer from being read.
    return `Here it is:\n${JSON.stringify(answer)}\nI hope this helps.`
  })
  const before = await files()
  const { tidy } = shell.workspace.require('health')
  const result = await tidy.maintain(wholePass())
  const after = await files()
  for (const name of [...names, 'Hub']) {
    const file = join(path, 'vault/Notes', `${name}.md`)
    // The name is passed as a message, so a failure tells which wrong answer got through.
    expect(after[file], name).toBe(before[file])
  }
  // Only the field changes; the text that the AI gives with it counts for nothing.
  expect(await read('Notes/Right.md')).toBe(endedNote('Right').replace('active', 'closed'))
  const stacked = await read('Notes/Right stacked.md')
  // The AI dropped the older status line from its text. It is kept all the same, as a quotation
  // below the new section.
  expect(stacked).toContain('## Current status\n\nSigned. See [[Hub]].\n\n## Retained context\n')
  expect(stacked).toContain('> Waiting for Acme.\n')
  // Ten and three make up the thirteen wrong answers: ten are refused as failed and three wait for
  // a review. No repair was begun and then failed.
  expect(result).toMatchObject({ adjudicationFailed: 10, repairFailed: 0, needsReview: 3 })
})

/** Changes whatever it can, and always in the most destructive way that the prompt allows. */
function greedyAnswer(
  finding: AskedFinding,
  { relevantRecords, possibleTargets }: Evidence,
): Answer {
  const { ruleId, subjects, subject } = finding
  // Choosing the last subject as the target puts the ones listed before it at risk.
  const last = subjects.at(-1)!
  const resolve = (action: string, { path, revision }: { path: string; revision: string }) => ({
    operations: [{ type: 'resolve', action, targetPath: path, targetRevision: revision }],
  })
  switch (ruleId) {
    case 'memory.content.exact-duplicate':
      return resolve('combine-copies', last)
    case 'memory.content.likely-duplicate':
      return resolve('merge-related', last)
    case 'memory.link.ambiguous':
      return resolve('choose-link-target', last)
    // Links to the first target that the prompt offers. Without one the answer is empty and asks
    // for no change.
    case 'memory.relationship.orphan': {
      const [target] = possibleTargets
      const { documentId: sourceId, revision: expectedRevision } = subject
      if (!target) return {}
      return { operations: [{ type: 'link', sourceId, targetId: target.id, expectedRevision }] }
    }
    case 'memory.link.unresolved':
      return {}
    case 'memory.status.stacked':
      // Taken at its word, this would replace the status sections by a bare heading and lose what
      // they say.
      return { operations: [patch(finding, { status: 'done' }, { markdown: '## Status' })] }
    default:
      // Claims that the work is done wherever the evidence holds any related record.
      return relevantRecords.length ? { operations: [patch(finding, { status: 'done' })] } : {}
  }
}

test('whatever the AI wants, the tidy loses no task, no file name and no word', async () => {
  const agents = await startAgents()
  const task = '---\nrecordRole: obligation\n---\n\n# Call the port\n\nBefore noon\n'
  const checklist = '# Launch checklist\n\n- [ ] Buy champagne\n'
  // Much here has the same text without being a mere copy: two tasks, a checklist in each of three
  // projects, and journal days that hold just headings. Combining them would lose a task, a file
  // or a day.
  const { path, request, files, shell } = await openCheckedWorkspace(
    {
      'Tasks/Call.md': task,
      'Tasks/Call again.md': task,
      ...Object.fromEntries(
        ['Pier', 'Quay', 'Dock'].map((name) => [`Projects/${name}/Launch checklist.md`, checklist]),
      ),
      ...Object.fromEntries(
        ['01', '02', '03'].map((day) => [
          `Journal/2027/02/2027-02-${day}.md`,
          `---\ntype: journal\ndate: "2027-02-${day}"\n---\n\n## Today\n\n## Thanks\n`,
        ]),
      ),
      'Notes/Harbour.md': '# Harbour\n\nAsk [[Acme Corp]], and [[Acme Corp|them]] again.\n',
      'Notes/Old/Harbour.md': '# Harbour\n\nThe crane is broken.\n',
      'Notes/Crane.md':
        '---\nstatus: active # since May\n---\n\n## Status: waiting for Acme\n\nPaid.\nPaid.\n\n## Status\n\nPaid.\n',
      'Notes/Alone.md': 'The lighthouse at the harbour shines.\n',
    },
    { agents },
  )
  agents.when(asksForJudgments, ({ prompt }) => judgeFindings(prompt, greedyAnswer))
  const before = await files()
  // Started as a routine and not through maintain, so the whole daily tidy runs, rules included.
  const { occurrenceId } = await request('routines.runNow', {
    routineId: 'memory-tidy-daily',
    targetIds: [],
  })
  const run = () => request('routines.occurrence', { occurrenceId })
  await vi.waitFor(async () => expect(await run()).toMatchObject({ state: 'completed' }))

  const after = await files()
  const everything = Object.values(after).join('\n')
  for (const [name, text] of Object.entries(before)) {
    // This page is generated and may be written anew at any time.
    if (name.endsWith('/Now.md')) continue
    // A word counts as kept if it appears in any file afterwards, so text may move from one
    // document to another.
    const lost = text.split(/\s+/).filter((word) => !everything.includes(word))
    expect(lost, name).toEqual([])
    // A document may disappear only if some text still names its path, as a merge does in the
    // heading above what it took over.
    expect(name in after || everything.includes(relative(join(path, 'vault'), name)), name).toBe(
      true,
    )
    // Tasks, checklists and journal pages have to be the same to the byte, beyond having their
    // words kept.
    if (/Tasks|checklist|Journal/.test(name)) expect(after[name]).toBe(text)
  }
  // The tidy did act on the greedy answers: the status changed, and the comment behind it stayed.
  expect(after[join(path, 'vault/Notes/Crane.md')]).toContain('status: done # since May\n')

  for (const { receiptId, canUndo } of await request('health.repairs', {}))
    if (canUndo) await request('health.undoRepair', { receiptId })
  const now = join(path, 'vault/Now.md')
  expect({ ...(await files()), [now]: '' }).toEqual({ ...before, [now]: '' })

  // What the user has undone is theirs: neither a rule nor the AI does it again.
  const { tidy } = shell.workspace.require('health')
  // The number of starts so far. It must not grow in the next pass, so the AI is not even asked
  // about what was undone.
  const asked = agents.starts().length
  expect(await tidy.maintain(wholePass())).toMatchObject({ adjudicated: 0, remainingCandidates: 0 })
  expect(agents.starts()).toHaveLength(asked)
  expect({ ...(await files()), [now]: '' }).toEqual({ ...before, [now]: '' })
})

test('a repair of the AI that did not help is not made again, and in the end the AI is not asked again', async () => {
  const agents = await startAgents()
  const { files, read, shell, request, find } = await openCheckedWorkspace(
    { 'Notes/Fee.md': '---\ndue: 2027-01-05\n---\n\nThe fee: it is done. See [[Now]].\n' },
    { agents },
  )
  // Notes for each question how many failed plans the prompt reported for the finding.
  const plans: (number | undefined)[] = []
  // Read at each answer, so assigning a new value later changes what the AI proposes.
  let fields: object = { status: 'done' }
  agents.when(asksForJudgments, ({ prompt }) =>
    judgeFindings(prompt, (finding) => {
      plans.push(finding.failedPlans?.length)
      return { operations: [patch(finding, fields)] }
    }),
  )
  await request('health.run', {})
  const { fingerprint } = await find('memory.commitment.due-drift')
  const { tidy } = shell.workspace.require('health')
  // Lets the rules do their repairs first, so that the comparison below shows the effect of the AI
  // alone.
  await request('health.cleanup', {})
  const before = await files()
  for (let pass = 0; pass < 5; pass++) await tidy.maintain(wholePass())
  // Five passes lead to three questions: the first knows of no failed plan, the next two report
  // the one that was rolled back. The AI gives the same answer each time, and after that it is not
  // asked again.
  expect(plans).toEqual([undefined, 1, 1])
  expect(await files()).toEqual(before)
  const activity = await request('health.activity', { limit: 200 })
  // The same plan was proposed three times but carried out and taken back once.
  expect(activity.filter(({ type }) => type === 'rollback')).toHaveLength(1)
  expect((await find('memory.commitment.due-drift')).resolution).toContain('different strategy')

  // The user may ask in any mode, and as often as they like.
  const policy = await request('policy.get', {})
  // A pass that merely observes would change nothing, so the change below comes from the explicit
  // request.
  const memoryMaintenance = { ...policy.memoryMaintenance, mode: 'observe' as const }
  await request('policy.update', { ...policy, memoryMaintenance })
  // A different plan, which removes the due date and leaves the status alone.
  fields = { due: null }
  await request('health.adjudicate', { fingerprint })
  expect(await read('Notes/Fee.md')).toMatch(/^---\ndue: null\n---\n/)
})

test('when the allowance of the AI is used up, the tidy stops, says until when, and goes on there', async () => {
  const agents = await startAgents()
  // Fourteen notes are more than fit into one question, which holds twelve.
  const names = ['Hub', ...Array.from({ length: 13 }, (_, index) => `Page ${index}`)]
  const { files, shell, request } = await openCheckedWorkspace(
    Object.fromEntries(names.map((name) => [`Notes/${name}.md`, endedNote(name)])),
    { agents },
  )
  const resetsAt = new Date(Date.now() + 3_600_000)
  const asked: boolean[] = []
  let isUsedUp = true
  agents.when(asksForJudgments, ({ prompt, fail }) => {
    // A correction is told from a first question by this sentence in the prompt.
    const isAgain = prompt.includes('A previous submission was rejected')
    asked.push(isAgain)
    if (isUsedUp && isAgain) return fail({ status: 429, resetsAt })
    // The first answer is of no use.
    return judgeFindings(prompt, () => (isAgain ? {} : []))
  })
  await request('health.cleanup', {})
  const before = await files()
  const { tidy } = shell.workspace.require('health')
  const stages = keepStages()
  const result = await tidy.maintain(wholePass({ stages }))
  expect(result).toMatchObject({ adjudicated: 0, adjudicationFailureCode: 'usage-exhausted' })
  expect(result.adjudicationFailures?.[0]?.retryNotBefore).toBeDefined()
  // One question and its correction, which is refused. The remaining two findings are not asked
  // about any more.
  expect(asked).toEqual([false, true])

  isUsedUp = false
  const rest = await tidy.maintain(wholePass({ stages }))
  // The second pass begins with the correction for the twelve. The other 14 - 12 = 2 need a first
  // question, answered uselessly again, and a correction, which gives true, false, true.
  expect(rest).toMatchObject({ adjudicated: 14, remainingCandidates: 0 })
  // Of the first twelve it has the first answer still.
  expect(asked.slice(2)).toEqual([true, false, true])
  // The accepted answers are empty, so judging all the notes changes none of them.
  expect(await files()).toEqual(before)
})

test('ChatGPT can also connect a decision with its project, and only adds to the meeting', async () => {
  const agents = await startAgents()
  const meeting =
    '---\ntype: meeting\nstatus: finalized # by Mara\n---\n\n## Decisions\n\nBuild it.\n'
  const { read, shell } = await openCheckedWorkspace(
    {
      'Meetings/Pier board.md': meeting,
      'Projects/Pier.md': '---\nid: pier\ntype: project\n---\n\nSee [[Now]].\n',
    },
    { agents },
  )
  agents.when(asksForJudgments, ({ prompt }) =>
    judgeFindings(prompt, ({ subject }, { possibleTargets }) => {
      const { documentId: sourceId, revision: expectedRevision } = subject
      // The target has to be among those the prompt offers; with no project there, this would
      // throw.
      const { id: targetId } = possibleTargets.find(({ kind }) => kind === 'project')!
      return { operations: [{ type: 'link', sourceId, targetId, expectedRevision }] }
    }),
  )
  const { tidy } = shell.workspace.require('health')
  // Replaces the default connection of the profile, so that the pass runs through this one.
  const runProfile = { ...defaultRunProfile('openai'), connectionId: 'openai-codex' }
  expect(await tidy.maintain(wholePass({ runProfile }))).toMatchObject({ adjudicated: 1 })
  const text = await read('Meetings/Pier board.md')
  // The separator occurs once, at the end of the front matter, so this gives exactly two parts,
  // neither of which contains it.
  const [head, body] = meeting.split('\n---\n\n')
  // The project is added at the end of the front matter, and the finalized text follows unchanged.
  // Whatever is new in the body comes after it, as an addendum.
  expect(text.startsWith(`${head}\nprojects:\n  - pier\n---\n\n${body}\n## Addendum — `)).toBe(true)
  expect(text).toMatch(/## Related\n\n- \[\[Projects\/Pier\|Pier\]\]\n$/)
})

test('a retry of single findings goes on after one that the AI can not judge', async () => {
  const agents = await startAgents()
  let useless: string | undefined
  agents.when(asksForJudgments, ({ prompt }) =>
    JSON.stringify(
      judgeFindings(prompt, (finding) => {
        // Settles on whichever finding is asked about first, so the test does not depend on their
        // order, and a bad one comes before the others.
        useless ??= finding.fingerprint
        // Evidence e-99 is unknown to the prompt. For the other findings the property is left out
        // altogether, since spreading undefined adds nothing.
        const evidenceIds = finding.fingerprint === useless ? ['e-99'] : undefined
        return { operations: [patch(finding, ended)], ...(evidenceIds && { evidenceIds }) }
      }),
    ),
  )
  const names = ['Harbor', 'Quay', 'Pier']
  const { shell, read } = await openCheckedWorkspace(
    {
      'Notes/Hub.md': `---\nid: hub\n---\n\n${names.map((name) => `[[${name}]]`).join(' ')}\n`,
      ...Object.fromEntries(names.map((name) => [`Notes/${name}.md`, endedNote(name)])),
    },
    { agents },
  )
  const { tidy } = shell.workspace.require('health')
  // Earlier tries have used up all corrections.
  const retries = new RetryAllowance(0)
  // The findings are asked about singly and no correction is left, so one refused answer must not
  // end the pass.
  await tidy.maintain(wholePass({ recoveryStrategy: 'isolate-target', retries }))
  const texts = await Promise.all(names.map((name) => read(`Notes/${name}.md`)))
  // Three less the useless one. Which two were changed depends on the order of asking, so they are
  // counted and not named.
  expect(texts.filter((text) => text.includes('status: closed'))).toHaveLength(2)
})

test('a closer look whose answer was of no use is taken again by the next tidy', async () => {
  const agents = await startAgents()
  const looks: boolean[] = []
  agents.when(asksForJudgments, ({ prompt }) =>
    judgeFindings(prompt, (finding) => {
      const isCloser = prompt.includes('This is a fuller-evidence pass')
      // Recorded before the answer is chosen, so the length below includes the current question.
      looks.push(isCloser)
      // Calling the record truncated, with no change proposed, is what leads to the closer look.
      if (!isCloser) return { rationale: 'The record is truncated.' }
      // A length of 2 means the first closer look, as the ordinary one came before it. That answer
      // names unknown evidence and is of no use; the next one is sound.
      const isFirst = looks.length === 2
      return { operations: [patch(finding, ended)], ...(isFirst && { evidenceIds: ['e-99'] }) }
    }),
  )
  const { shell, read } = await openCheckedWorkspace(
    { 'Notes/Hub.md': '---\nid: hub\n---\n\n[[Quay]]\n', 'Notes/Quay.md': endedNote('Quay') },
    { agents },
  )
  const { tidy } = shell.workspace.require('health')
  // Both passes share these stages, through which the second learns that a closer look is still
  // due.
  const stages = keepStages()
  await tidy.maintain(wholePass({ stages }))
  expect(await read('Notes/Quay.md')).toContain('status: active')
  await tidy.maintain(wholePass({ stages }))
  // The second pass goes straight to the closer look and does not repeat the ordinary question.
  expect(looks).toEqual([false, true, true])
  expect(await read('Notes/Quay.md')).toContain('status: closed')
})
