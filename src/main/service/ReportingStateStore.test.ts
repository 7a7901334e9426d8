/*
 * Runs the store on real files in a temporary folder that is new for each test. The state lies in
 * a subfolder that does not exist at first, so the first save has to create it.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { DefaultFeedbackDraft } from '../../shared/records/feedback.ts'
import { type ReportingState, ReportingStateStore } from './ReportingStateStore.ts'

let root: string
let path: string
let store: ReportingStateStore

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'reporting-'))
  path = join(root, 'service', 'state.json')
  store = new ReportingStateStore(path)
})

afterEach(() => rm(root, { recursive: true }))

const makeState = (dropped = 0): ReportingState => ({
  reporting: [],
  dropped,
  feedbackDraft: DefaultFeedbackDraft,
  milestones: [],
  feedbackDiagnostic: null,
  feedbackAttachments: [],
  feedback: [],
})

test('keeps the latest state where only its owner reads it', async () => {
  expect(await store.load()).toBeUndefined()
  // The saves overlap on purpose; the one that was started last, with 3, has to win.
  await Promise.all([1, 2, 3].map((dropped) => store.save(makeState(dropped))))
  expect(await store.load()).toEqual(makeState(3))
  // No temporary file of the writing may stay beside the state.
  expect(await readdir(dirname(path))).toEqual(['state.json'])
  if (process.platform === 'win32') return
  // The mask keeps the bits of group and others: a mode of 0o644 would give 0o044 and fail.
  expect((await stat(path)).mode & 0o077).toBe(0)
  expect((await stat(dirname(path))).mode & 0o077).toBe(0)
})

test('neither reads nor writes an invalid state', async () => {
  await store.save(makeState())
  const saved = await readFile(path, 'utf8')
  await expect(store.save(makeState(-1))).rejects.toThrow()
  expect(await readFile(path, 'utf8')).toBe(saved)

  // JSON that breaks off must fail instead of passing for a state never saved.
  await writeFile(path, '{"dropped":')
  await expect(store.load()).rejects.toThrow()
})
