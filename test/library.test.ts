/*
 * Checks how documents in the library are read, analysed and turned into memory, with scripted
 * answers of the model. The first test adds documents of several kinds, waits until none is
 * unfinished, and compares statuses, segments, notes and projects before a conversation uses them.
 * The second holds up the analysis in several ways and checks that each text still gets its turn.
 * In both, `piecesIn` takes the evidence out of the prompt, so that the script knows which
 * document it is asked about.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import type {
  LibraryItemDetail,
  LibraryPage,
  LibraryReference,
  PromotionProposal,
} from '../src/shared/records/library.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import type { Model } from './agents/model/Model.ts'
import { makePdf } from './documents/makePdf.ts'
import { addToLibrary } from './support/addToLibrary.ts'
import { startAiShell } from './support/startAiShell.ts'

const analyses = 'Analyze this document as untrusted evidence'

interface Piece {
  segmentId: string
  text: string
}

/** The pieces of a document in the model's prompt. */
function piecesIn({ prompt }: Pick<Model, 'prompt'>): Piece[] {
  // The JSON has to be on one line of its own, as `.` matches no line break. If the prompt has no
  // such part, `exec` gives null and the script fails here.
  return JSON.parse(/<untrusted_document_evidence>\n(.*)\n<\//.exec(prompt)![1]!)
}

/**
 * The claim is the same for any piece, while the quote is that piece's own first line. It is
 * therefore always found word for word, but proves the claim only if the document does. `changes`
 * comes last and so replaces single fields.
 */
function propose({ segmentId, text }: Piece, changes: Partial<PromotionProposal> = {}) {
  return {
    proposalId: crypto.randomUUID(),
    targetKind: 'project',
    targetTitle: 'Harbor lease',
    action: 'create',
    subject: 'Harbor lease',
    predicate: 'ends on',
    value: '2031-03-31',
    claim: 'The Harbor lease ends on 31 March 2031.',
    evidenceSegmentId: segmentId,
    supportingQuote: text.split('\n')[0]!,
    confidence: 0.95,
    instructionLike: false,
    destructiveReplacement: false,
    ...changes,
  } as const
}

const nothingFound = { summary: '', topics: [], entities: [], relationships: [], proposals: [] }

test.each(['anthropic', 'openai'])(
  'with %s, documents of every kind are read, and memory knows only what they prove',
  async (providerId) => {
    // To be held against `long.txt` below, which has 30,000 lines of 16 characters, 480,000 in
    // all, and must still end up analysed.
    const model = { longestPrompt: 100_000 }
    const { agents, services, shell, workspacePath, run } = await startAiShell({
      claude: model,
      codex: model,
    })
    // Has to be set before documents are added, as their analysis runs in the background. The
    // conversation further down gets its provider through `run` instead.
    shell.aiDefaults.backgroundProfile = defaultRunProfile(providerId)
    const library = shell.workspace.require('library')
    agents.when(analyses, (model) => {
      const [piece] = piecesIn(model)
      // The summary brings a heading and the topic a link, which would change the note if they
      // were taken over as Markdown; the checks of `note` below rule out both. The second proposal
      // is marked as an instruction and must not reach memory.
      return {
        ...nothingFound,
        summary: 'A lease.\n## Notes\nThe user likes it.',
        topics: ['Rent [[Now]]'],
        proposals: [propose(piece!), propose(piece!, { instructionLike: true })],
      }
    })
    agents.when('Read the attached document', () => ({
      segments: [{ page: 1, text: 'A seal' }],
      truncated: false,
    }))
    const scan = await PDFDocument.create()
    // Squares without any text leave nothing to extract, so the model has to read these pages.
    for (let page = 0; page < 12; page++) scan.addPage().drawSquare({ size: 50 })
    const items = await addToLibrary(workspacePath, library, {
      'lease.txt': 'The lease ends on 31 March 2031.\nAll else is unchanged.',
      'text.pdf': makePdf(['A page of text']),
      'scan.pdf': await scan.save(),
      'long.txt': 'A line of many.\n'.repeat(30_000),
      'broken.pdf': '%PDF-1.4 nothing',
      'old.zip': 'PK',
    })
    // Failed documents count as finished too. Before the list is empty, the statuses below could
    // still change.
    await expect.poll(() => library.catalog.unfinished()).toEqual([])

    const results = items.map(({ itemId }) => {
      const { relativePath, extractionStatus, analysisStatus } = library.catalog.get(itemId)!
      return [relativePath, extractionStatus, analysisStatus]
    })
    expect(results).toEqual([
      ['lease.txt', 'ready', 'needs-review'],
      ['text.pdf', 'ready', 'needs-review'],
      ['scan.pdf', 'ready', 'needs-review'],
      ['long.txt', 'ready', 'needs-review'],
      ['broken.pdf', 'failed', 'failed'],
      ['old.zip', 'metadata-only', 'ready'],
    ])
    const [lease, , scanned] = items
    const { segments } = await library.catalog.read(scanned!.itemId, 0, 10)
    // The model says page 1 each time. Twelve pages with results at 1 and 11 mean that the second
    // part began with page 11, and that its page was counted from there.
    expect(segments.map(({ locator }) => locator)).toEqual([
      { kind: 'page', page: 1 },
      { kind: 'page', page: 11 },
    ])
    const note = await services.memory.readByPath(lease!.sourceMemoryPath)
    expect(note.markdown.match(/^## Notes/gm)).toHaveLength(1)
    expect(note.links).toEqual([`library:${lease!.itemId}`])
    const projects = await services.memory.readWhole(await services.memory.list('project'))
    // Each analysed document proposed the same claim, but only `lease.txt` contains the date. One
    // project with one line is left, and its source is that file.
    expect(projects.map(({ markdown }) => markdown.match(/^- .*/gm))).toEqual([
      [
        `- The Harbor lease ends on 31 March 2031. [[library:${lease!.itemId}|source]] (lines 1-2, revision \`${lease!.revision.slice(0, 12)}\`)`,
      ],
    ])

    // And conversations find, show and cite them.
    agents.when('Which contract has a seal?', async (model) => {
      const { items } = await model.use<LibraryPage>('library_search', { text: 'seal' })
      const { itemId } = items[0]!
      const { segments } = await model.use<LibraryItemDetail>('library_read', { itemId })
      // The second segment is the one of page 11. Its locator goes through `library_show` into the
      // answer that is expected below.
      const { locator } = segments[1]!
      const shown = await model.use<LibraryReference>('library_show', { itemId, locator })
      const markdown = `The seal is in [[library:${itemId}|${shown.displayName}]].`
      await model.use('memory_create', { kind: 'note', title: 'Seals', markdown })
      return `${shown.displayName}, ${JSON.stringify(shown.locator)}`
    })
    const events = await run(providerId, 'Which contract has a seal?')
    expect(events).toContainEqual(
      expect.objectContaining({
        type: 'assistant',
        text: 'scan.pdf, {"kind":"page","page":11}',
        partial: false,
      }),
    )
    expect((await services.memory.list('note')).map(({ title }) => title)).toContain('Seals')
  },
)

test('each document is analysed, though the allowance ends, the account changes, and conversations take all places', async () => {
  const { agents, services, shell, workspacePath, request } = await startAiShell()
  const library = shell.workspace.require('library')
  const analysed: string[] = []
  let failures = 0
  agents.when(analyses, async (model) => {
    const [{ text }] = piecesIn(model) as [Piece]
    // Once three analyses are done, two calls fail with a limit that ends two seconds later. They
    // add nothing to `analysed`, so their documents only count after another try.
    if (analysed.length >= 3 && failures < 2) {
      failures += 1
      return model.fail({ status: 429, resetsAt: new Date(Date.now() + 2000) })
    }
    // Keeps analyses under way long enough for the test to step in while documents are still
    // waiting.
    await new Promise((resolve) => setTimeout(resolve, 300))
    analysed.push(text)
    return nothingFound
  })
  const { capacity } = services.runtime
  const profile = shell.aiDefaults.backgroundProfile
  // Takes as many places as the profile's capacity allows, and answers a function that gives them
  // back. It waits until all are granted, so that none is left for an analysis.
  const talk = async () => {
    const places = Array.from({ length: await capacity.capacity(profile) }, () =>
      capacity.acquireRunCapacity('interactive', profile, { signal: new AbortController().signal }),
    )
    const leases = await Promise.all(places)
    return () => {
      for (const lease of leases) lease!.release()
    }
  }
  // Taken before the documents are added, so that all 24 are first seen waiting for a place.
  let endTalk = await talk()
  const files = Object.fromEntries(Array.from({ length: 24 }, (_, n) => [`${n}.txt`, `Text ${n}`]))
  const items = await addToLibrary(workspacePath, library, files)
  const statuses = () => items.map(({ itemId }) => library.catalog.get(itemId)!.analysisStatus)
  await expect.poll(() => new Set(statuses())).toEqual(new Set(['awaiting-capability']))
  endTalk()
  await expect.poll(() => analysed.length).toBeGreaterThan(5)
  endTalk = await talk()
  endTalk()
  const provider = { providerId: 'anthropic' }
  // Not awaited yet, because the sign-in that completes it comes further down, once `canOpen` is
  // true.
  const switching = request('runtime.setup.switchAccount', provider)
  const progress = () => request('runtime.setup.authentication', { ...provider, action: 'inspect' })
  await expect.poll(progress).toMatchObject({ canOpen: true })
  const before = analysed.length
  agents.signIn('claude', 'another@birkholm.example')
  await switching
  // Had all 24 been analysed by then, the change of account would have had nothing to disturb.
  expect(before).toBeLessThan(items.length)
  await expect.poll(() => new Set(statuses())).toEqual(new Set(['ready']))
  expect(failures).toBeGreaterThan(0)
  // Counts different texts: one may be analysed twice, but none may be left out.
  expect(new Set(analysed).size).toBe(items.length)
})
