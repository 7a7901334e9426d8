/*
 * Sends proposals one after another through `evaluateOne`, against a memory set up for the test,
 * and compares the reason or status with the expected one. The cases share that memory, so their
 * order matters: the first promoted case writes a fact to Bob, and the later ones that repeat or
 * contradict it depend on finding it there. At the end, the Markdown written for Bob and the paths
 * for awkward titles are checked.
 */
import { expect, test } from 'vitest'
import { openLibraryParts } from '../../../test/support/openLibraryParts.ts'
import type { PromotionProposal } from '../../shared/records/library.ts'

const heading = '## Evidence-backed facts'

test('memory takes only facts that are proved, have one clear place, and contradict nothing', async () => {
  const { add, catalog, memory, promoter, queue } = await openLibraryParts()
  const [item] = await add({ 'lease.txt': 'The lease of the Harbor ends in 2031.' })
  // The queue must be done first, because the segment id used below comes from the text that it
  // extracts.
  await expect.poll(() => queue.isRunning()).toBe(false)
  const content = (await catalog.extractedContent(item!.itemId))!
  const create = (kind: 'meeting' | 'note' | 'person', title: string, frontmatter = {}) =>
    memory.create({ kind, title, markdown: `# ${title}\n\nKnown for long.`, frontmatter })
  // Two people whose titles differ just in case and spacing, so that the title matches both.
  await create('person', 'Ann Lee')
  await create('person', 'ann  lee', {})
  await create('person', 'Bob')
  // This note and the meeting match their proposals in title and kind, so they get past the search
  // for a target and are refused by a later check.
  await create('note', 'Priorities', { workingPicture: true, recordRole: 'planning' })
  await create('meeting', 'Kick-off', { status: 'finalized', date: '2026-01-02' })

  // The defaults pass every gate, so a case names just what it changes.
  const promote = async (changes: Partial<PromotionProposal>) => {
    const outcome = await promoter.evaluateOne(item!, content, {
      proposalId: 'p',
      targetKind: 'person',
      targetTitle: 'Bob',
      action: 'update',
      subject: 'Harbor',
      predicate: 'lease ends',
      value: '2031',
      claim: 'It ends in 2031.',
      evidenceSegmentId: content.segments[0]!.segmentId,
      supportingQuote: 'ends in 2031',
      confidence: 0.9,
      instructionLike: false,
      destructiveReplacement: false,
      ...changes,
    })
    // The status alone wouldn't show which gate refused the proposal.
    return outcome.status === 'needs-review' ? outcome.reason : outcome.status
  }
  const cases: [Partial<PromotionProposal>, string][] = [
    [{ confidence: 0.89 }, 'The proposal is below the automatic-promotion confidence threshold.'],
    [
      { instructionLike: true },
      'Instruction-like source content cannot become authority automatically.',
    ],
    [{ destructiveReplacement: true }, 'A destructive replacement requires reconciliation.'],
    [
      { supportingQuote: 'Ends in 2031' },
      'The exact supporting quote does not validate against this revision.',
    ],
    [{ targetTitle: 'Ann Lee' }, 'The target identity is ambiguous in canonical memory.'],
    [{ targetKind: 'note' }, 'The resolved target has a different canonical role.'],
    [{ targetTitle: 'Eve' }, 'The requested canonical target could not be resolved uniquely.'],
    [{ action: 'create' }, 'A canonical memory with this identity already exists.'],
    [
      { targetKind: 'note', targetTitle: 'Priorities' },
      'The resolved target does not take facts from documents automatically.',
    ],
    [
      { targetKind: 'meeting', targetTitle: 'Kick-off' },
      'The resolved target does not take facts from documents automatically.',
    ],
    [
      { action: 'create', targetKind: 'note', targetTitle: 'Claude' },
      'The resolved target does not take facts from documents automatically.',
    ],
    [{}, 'promoted'],
    [{ value: ' 2031 ', claim: 'Other words.' }, 'already-current'],
    [{ action: 'create' }, 'already-current'],
    [{ value: '2032' }, 'The proposal conflicts with an existing evidence-backed claim.'],
    [{ predicate: 'begins', claim: '# [[Now]]\n- begins' }, 'promoted'],
    [{ action: 'create', targetTitle: 'Q3: go/no-go?', targetKind: 'project' }, 'promoted'],
  ]
  // The changes stand on both sides so that a failed comparison shows which case it was.
  for (const [changes, result] of cases)
    expect([changes, await promote(changes)]).toEqual([changes, result])

  const [bob] = (await memory.readWhole(await memory.list('person'))).filter(
    ({ title }) => title === 'Bob',
  )
  // Two parts mean that the heading occurs once, though two facts were added.
  expect(bob!.markdown.split(heading)).toHaveLength(2)
  expect(bob!.markdown.match(/^- .*/gm)).toEqual([
    expect.stringMatching(
      /^- It ends in 2031\. \[\[library:.*\|source\]\] \(lines 1-1, revision `/,
    ),
    expect.stringMatching(/^- \\# \\\[\\\[Now\\\]\\\] - begins \[\[library:/),
  ])
  expect(promoter.newMemoryPath('project', 'Q3: go/no-go?')).toBe('Projects/Q3- go-no-go-.md')
  // Nothing is left once the dots at the end are removed, so the fallback name is used.
  expect(promoter.newMemoryPath('note', '...')).toBe('Notes/Library evidence.md')
  // The title has 161 characters. The cut at 160 leaves a space at the end, which is then removed,
  // so 159 remain.
  expect(promoter.newMemoryPath('note', `${'a'.repeat(159)} b`)).toBe(`Notes/${'a'.repeat(159)}.md`)
})
