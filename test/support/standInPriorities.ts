/*
 * Replaces the picture and the evidence of the priorities service, and registers a scripted
 * handler for the `working-picture` routine that fills the picture. The parts share the variable
 * `saved`: reads answer it, and changes go through `save`, which also writes it to a JSON file in
 * the opening's folder. A later call on the same folder therefore starts with the last picture.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkspaceOpening } from '../../src/main/workspace/WorkspaceOpening.ts'
import { localDateContext } from '../../src/shared/localDateContext.ts'
import type { PictureEvidence, WorkingPicture } from '../../src/shared/records/workingPicture.ts'
import { ScriptedHandler } from './ScriptedHandler.ts'

/** Priorities that quote the first mail that was read, for as long as they are prepared nowhere else. */
export function standInPriorities(opening: WorkspaceOpening) {
  const { services, application } = opening
  const file = join(opening.folder, '.tav', 'stand-in-priorities.json')
  let saved: WorkingPicture | null = existsSync(file)
    ? JSON.parse(readFileSync(file, 'utf8'))
    : null
  const held: boolean[] = []
  const today = () =>
    localDateContext(application.desktop.clock.now(), application.shell.workspace.timezone())
      .localDate
  const collect = async (): Promise<{ evidence: PictureEvidence[] }> => {
    const mail = await services.mail!.contextSources.recent('2000-01-01T00:00:00Z')
    const chosen = await services.setup!.sources.evidence()
    // What was chosen in the set-up stands first, so the handler quotes mail only when nothing was
    // chosen.
    return { evidence: [...chosen, ...mail] }
  }
  const save = (changes: Partial<WorkingPicture>) => {
    // Later spreads win: defaults, then the saved picture, then the changes, then a new revision
    // and time. Saving only `{ stale: true }` thus keeps the priorities, yet a proof with the
    // earlier revision no longer holds.
    saved = {
      ...{
        noteId: 'priorities',
        inputRevision: 'x',
        localDate: today(),
        evidence: [],
        results: [],
      },
      ...{ summary: '', priorities: [], missingContext: null, responsibilities: '', stale: true },
      ...saved,
      ...changes,
      ...{ revision: randomUUID(), updatedAt: new Date().toISOString() },
    }
    writeFileSync(file, JSON.stringify(saved))
    return saved
  }
  services.priorities!.picture = {
    read: async () => saved,
    // Creates an empty, stale picture if there is none, whereas `invalidate` then answers null and
    // writes nothing.
    initialize: async () => saved ?? save({}),
    setResponsibilities: async (responsibilities) => save({ responsibilities }),
    invalidate: async () => saved && save({ stale: true }),
    validateProof: async (asked, date) =>
      saved?.revision === asked && date === today() && !saved.stale && saved.priorities.length > 0,
    holdAutomaticRefresh: (isHeld) => held.push(isHeld),
  }
  services.priorities!.evidence = {
    collect,
    read: async (id) => (await collect()).evidence.find((item) => item.id === id) ?? null,
  }
  const handler = new ScriptedHandler()
  handler.script = async () => {
    const [first] = (await collect()).evidence
    if (first) {
      // At most the first 40 characters are quoted, and a shorter text is filled with dots up to
      // 20: "Lunch?" gets 14 of them.
      const grounding = [{ evidenceId: first.id, quote: first.text.slice(0, 40).padEnd(20, '.') }]
      const priority = {
        ...{ id: 'first', title: first.title, reason: 'It is asked for.', nextAction: 'Answer.' },
        ...{ evidenceIds: [first.id], grounding, origin: 'inferred' as const, pinned: false },
      }
      save({ localDate: today(), priorities: [priority], stale: false })
    }
    // Without evidence nothing is saved, but the run still counts as completed.
    return {
      ...{ outcome: 'completed', summary: 'Done.', counts: {} },
      ...{ completedTargetIds: [], failedTargetIds: [] },
    }
  }
  opening.onEnd(
    opening.routineWork.register('working-picture', {
      handler,
      check: { verify: async () => ({ status: 'verified', evidence: 'saved', targets: [] }) },
    }),
  )
  return { handler, held, picture: () => saved }
}
