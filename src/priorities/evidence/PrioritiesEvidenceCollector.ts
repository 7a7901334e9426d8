import type { CalendarRefreshService } from '../../calendar/refresh/CalendarRefreshService.ts'
import type { TaskEmailEvidence } from '../../mail/triage/evidence/TaskEmailEvidence.ts'
import type { PrioritiesEvidence } from '../../setup/SetupPicture.ts'
import type { SetupSourceQueue } from '../../setup/sources/SetupSourceQueue.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BriefingDay } from '../../shared/records/briefing.ts'
import {
  type PictureEvidence,
  type PictureResult,
  PrioritiesSourceError,
} from '../../shared/records/workingPicture.ts'
import type { SetupHistorySlice } from '../../shared/setup/setupHistoryWindows.ts'
import { shiftLocalDate } from '../../shared/shiftLocalDate.ts'
import type { TaskService } from '../../tasks/TaskService.ts'
import { cutText, eventItem } from './evidenceItems.ts'
import { readCalendars } from './readCalendars.ts'
import { isPrepared, selectEvidence } from './selectEvidence.ts'

/** Each subject may be missing; it then has nothing. */
interface Needs {
  sources(): Pick<SetupSourceQueue, 'evidencePage' | 'resolveEvidence' | 'fingerprint'> | undefined
  mail(): Pick<TaskEmailEvidence, 'recent' | 'read'> | undefined
  calendar(): Pick<CalendarRefreshService, 'query'> | undefined
  briefing(): { get(localDate: string): Promise<BriefingDay> } | undefined
  tasks(): Pick<TaskService, 'today' | 'todayEvidenceRevision'> | undefined
  /** The user's date. */
  today(): string
  /** The parts of the history that the user lets Tavrin read. */
  history(): SetupHistorySlice[]
}

export interface Collection {
  evidence: PictureEvidence[]
  results: PictureResult[]
  /** Another one whenever any evidence is another. */
  revision: string
  taskRevision: string | null
  /** Where the next page of chosen sources begins. */
  nextSourceOffset: number | null
  /** The calendars that were fresh. */
  calendars: string[]
  /** The coming meetings of the others, as they were when last read. */
  outdated: PictureEvidence[]
  /** What could not be read at all. */
  unreadable: PictureEvidence['kind'][]
}

interface Request {
  sourceOffset?: number
  /** To compare with it: the same calendars count as fresh, although some minutes have passed. */
  before?: Collection
}

interface Selection {
  /** Without it, everything. */
  ids?: ReadonlySet<string>
  freshBefore?: readonly string[]
}

const chosenKinds = ['memory', 'document', 'conversation'] as const

/** What priorities may rest on: the chosen sources, mail, calendar, briefs and tasks. */
export class PrioritiesEvidenceCollector implements PrioritiesEvidence {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async taskRevision() {
    return (await this.#needs.tasks()?.todayEvidenceRevision()) ?? null
  }

  /** Fails only when nothing was found and something could not be read. */
  async collect({ sourceOffset = 0, before }: Request = {}): Promise<Collection> {
    const sources = this.#needs.sources()
    const [page] = await settle(sources?.evidencePage(sourceOffset))
    const chosen = (page.value?.items ?? []).map(cutText)
    const found = await this.#collectSaved({ freshBefore: before?.calendars })
    const known = new Set(chosen.map(({ id }) => id))
    const evidence = [...chosen, ...found.items.filter(({ id }) => !known.has(id))]
    if (!evidence.length) {
      if (found.failure) throw found.failure
      if (page.failure) throw page.failure
    }
    const [fingerprint] = await settle(sources?.fingerprint())
    if (fingerprint.failure && !(evidence.length && page.failure)) throw fingerprint.failure
    const { taskRevision, results, calendars, outdated } = found
    const unreadable = [...found.unreadable, ...(page.failure ? chosenKinds : [])]
    const revision = sha256Hex(
      JSON.stringify([
        fingerprint.failure ? 'local-evidence-unavailable' : (fingerprint.value ?? null),
        taskRevision,
        evidence.map((item) => [item.id, item.revision]),
      ]),
    )
    const nextSourceOffset = page.value?.nextOffset ?? null
    return {
      evidence,
      results,
      revision,
      taskRevision,
      nextSourceOffset,
      calendars,
      outdated,
      unreadable,
    }
  }

  async read(id: string) {
    return (await this.readMany([id]))[0] ?? null
  }

  /** As they are saved, however old that is; without those that are gone. */
  async readMany(ids: string[]): Promise<PictureEvidence[]> {
    const distinct = [...new Set(ids)]
    const found = new Map<string, PictureEvidence>()
    const keep = (item: PictureEvidence | null | undefined) =>
      item && !found.has(item.id) && found.set(item.id, item)
    // The mail knows its threads at once; the chosen sources have to be searched one by one.
    const lookUp = async (id: string) =>
      keep(
        (await this.#needs.mail()?.read(id)) ?? (await this.#needs.sources()?.resolveEvidence(id)),
      )
    await Promise.all(distinct.map(lookUp))
    const others = new Set(distinct.filter((id) => !found.has(id)))
    if (others.size) {
      const { items, failure } = await this.#collectSaved({ ids: others })
      if (!items.length && failure) throw failure
      items.forEach(keep)
    }
    return distinct.flatMap((id) => found.get(id) ?? [])
  }

  async validateResult(result: PictureResult) {
    if (result.kind === 'briefing') {
      const { snapshot } = (await this.#needs.briefing()?.get(result.localDate)) ?? {}
      return (
        snapshot?.revision === result.revision &&
        snapshot.meetings.some((one) => one.meetingId === result.id && isPrepared(one))
      )
    }
    const { open = [] } = (await this.#readTasks()) ?? {}
    return open.some(
      ({ obligationId, revision }) => obligationId === result.id && revision === result.revision,
    )
  }

  async #collectSaved({ ids, freshBefore }: Selection) {
    const { calendar, briefing, today, history } = this.#needs
    const localDate = today()
    const slices = history()
    const [threads, calendars, day, tasks, taskRevision] = await settle(
      // Who reads by id has asked the mail already.
      ids ? [] : this.#readMail(localDate, slices),
      readCalendars(calendar(), { localDate, slices, freshBefore, anyAge: ids !== undefined }),
      briefing()?.get(localDate),
      this.#readTasks(),
      this.taskRevision(),
    )

    const { snapshot = null } = day.value ?? {}
    const read = {
      threads: (threads.value ?? []).map((list) => list ?? []),
      events: calendars.value?.events ?? [],
      snapshot,
      open: tasks.value?.open ?? [],
    }
    const failed = (
      [
        ['email', threads, 'email'],
        ['calendar', calendars, 'meeting'],
        ['meeting briefs', day, 'meeting'],
        ['commitments', tasks, 'commitment'],
      ] as const
    ).filter(([, { failure }]) => failure)
    const [first] = failed
    return {
      ...selectEvidence(read, ids),
      taskRevision: tasks.failure ? null : (taskRevision.value ?? null),
      calendars: calendars.value?.fresh ?? [],
      outdated: (calendars.value?.outdated ?? []).map(eventItem),
      unreadable: failed.map(([, , kind]) => kind),
      failure: first && new PrioritiesSourceError(first[0], first[1].failure),
    }
  }

  #readMail(localDate: string, slices: SetupHistorySlice[]) {
    const mail = this.#needs.mail()
    return Promise.all([
      mail?.recent(`${shiftLocalDate(localDate, -7)}T00:00:00.000Z`),
      ...slices.map(({ historyRange: { from, through } }) => mail?.recent(from, through)),
    ])
  }

  #readTasks() {
    return this.#needs.tasks()?.today({ includeReviewCount: false })
  }
}

type Settled<Value> = { value?: Awaited<Value>; failure?: unknown }

/** Each may fail on its own, unless the AI provider is needed: then the whole turn has to wait. */
async function settle<Works extends unknown[]>(...works: Works) {
  const ends = await Promise.allSettled(works)
  return ends.map((end) => {
    if (end.status === 'fulfilled') return { value: end.value }
    if (end.reason instanceof RoutineProviderRequired) throw end.reason
    return { failure: end.reason ?? new Error('It could not be read.') }
  }) as { [Index in keyof Works]: Settled<Works[Index]> }
}
