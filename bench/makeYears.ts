/*
 * Fills a home folder with made-up data on the scale of years, so that an application started from
 * it carries a heavy load. makeYears lays down the workspace, settings, tasks, library and
 * conversations; makeYear then adds mail, meetings and routine runs to the same home, so it needs
 * makeYears first. The two share no objects, only the folders Work and data below the home and the
 * manifest read from the workspace. Ages count back from one moment, taken when the module loads.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { CalendarStateStore } from '../src/calendar/state/CalendarStateStore.ts'
import { openConversationStores } from '../src/conversations/store/openConversationStores.ts'
import { LibraryCatalog } from '../src/library/catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../src/library/catalog/LibrarySourceNotes.ts'
import { makeExtractedContent } from '../src/library/extraction/makeExtractedContent.ts'
import { captureEvidence } from '../src/mail/triage/evidence/mailEvidence.ts'
import { EmailTriageStore } from '../src/mail/triage/state/EmailTriageStore.ts'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { loadDeviceIdentity } from '../src/main/workspace/loadDeviceIdentity.ts'
import { OpenStore } from '../src/routine-store-worker/OpenStore.ts'
import { routineDatabasePath } from '../src/routines/store/routineDatabasePath.ts'
import { eachInParallel } from '../src/shared/eachInParallel.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import type { CalendarAccount } from '../src/shared/records/calendar.ts'
import type { CaptureEvidence } from '../src/shared/records/captureEvidence.ts'
import type { MailAccount } from '../src/shared/records/emailTriage.ts'
import { currentLegalAcceptance } from '../src/shared/records/legal.ts'
import type { LibraryItem } from '../src/shared/records/library.ts'
import type { WorkspaceManifest } from '../src/shared/records/workspaceManifest.ts'
import { BuiltInRoutines } from '../src/shared/routines/BuiltInRoutines.ts'
import { SetupEvidenceProgress } from '../src/tasks/capture/evidence/SetupEvidenceProgress.ts'
import { readManifest } from '../src/workspace/readManifest.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeMailMessage, makeMailThread, makeTriageRecord } from '../test/support/mailThreads.ts'
import { makeOccurrence, makeStepReceipt } from '../test/support/routineRuns.ts'
import { trialEncryption } from '../test/support/trialEncryption.ts'
import { keepRuns } from './keepRuns.ts'
import { makeEvents } from './makeEvents.ts'
import { makeTalk, makeText } from './makeTalk.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { writeTask } from './writeTask.ts'

const dayMs = 86_400_000
const startedMs = Date.now()
/**
 * Takes fractions of a day too: daysAgo(0.25) is six hours before the start.
 */
const daysAgo = (days: number) => new Date(startedMs - days * dayMs).toISOString()

/**
 * What a busy user has after years: 10,000 documents, 4,000 more in the library, 8,000 conversations,
 * and a year of tasks. All of it lies where the services keep it, most of it written by them.
 */
export async function makeYears(home: string) {
  const workspace = join(home, 'Work')
  const userData = join(home, 'data')
  await makeWorkspace(workspace, 10_000)
  await chooseWorkspace(home)
  // Can be read only now that makeWorkspace has filled the folder; its workspaceId ties the
  // library and the conversations to this workspace.
  const manifest = await readManifest(workspace)
  const notes = join(workspace, 'vault/Notes/Obligations')
  mkdirSync(notes, { recursive: true })
  // 2,190 tasks, six for each day of a year, all made against the same moment as the other data.
  for (let index = 0; index < 6 * 365; index++) writeTask(notes, index, new Date(startedMs))
  await fillLibrary(workspace, manifest)
  await haveTalks(userData, manifest)
  return workspace
}

/** The next start from this home opens its workspace, past all that comes before the first use. */
export async function chooseWorkspace(home: string) {
  const settings = new SettingsStore(join(home, 'data/settings.json'))
  await settings.setActiveWorkspace(join(home, 'Work'), true)
  await settings.update({ legalAcceptance: currentLegalAcceptance() })
}

/**
 * Writes each report as a file first, then enters all of them in the catalog, then has their notes
 * made, and last saves their extracted texts. The notes work with the same catalog object, so it
 * stays open until the end.
 */
async function fillLibrary(workspace: string, manifest: WorkspaceManifest) {
  const { workspaceId, sourceMemoryFolder } = manifest
  const memory = new MemoryRepository()
  await memory.open(workspace)
  const catalog = new LibraryCatalog(workspace, manifest)
  const notes = new LibrarySourceNotes(memory, sourceMemoryFolder, catalog)
  const items = Array.from({ length: 4000 }, (_, index): LibraryItem => {
    // Spreads the reports over 20 folders of 200 each: report 45 lies in "Year 5".
    const relativePath = `Year ${index % 20}/Report ${index}.txt`
    const text = makeText(20_000, index)
    const file = join(workspace, manifest.libraryRoot, relativePath)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
    // One hash of the text serves as both content hash and revision, so the item describes exactly
    // the file just written.
    const revision = sha256Hex(text)
    // Four reports a day: report 4 is one day old, and the last, 3999, nearly 1,000 days.
    const time = daysAgo(index / 4)
    return {
      schemaVersion: 1,
      itemId: `report-${index}`,
      workspaceId,
      relativePath,
      displayName: `Report ${index}.txt`,
      mediaType: 'text/plain',
      contentKind: 'text',
      size: text.length,
      contentHash: revision,
      revision,
      sourceMemoryPath: notes.pathForLibraryPath(relativePath),
      extractionStatus: 'ready',
      analysisStatus: 'ready',
      importedAt: null,
      discoveredAt: time,
      updatedAt: time,
      missingAt: null,
      provenance: [],
    }
  })
  catalog.together(() => {
    for (const item of items) catalog.upsert(item)
  })
  await notes.ensureSkeletons(items)
  for (const [index, item] of items.entries()) {
    // Makes the text again from the same length and index as the file above. The extraction
    // matches the hashed file only as long as makeText answers the same for the same arguments.
    const segments = [
      { text: makeText(20_000, index), locator: { kind: 'whole-document' } as const },
    ]
    const found = { method: 'local-text:utf-8', truncated: false, segments }
    await catalog.saveExtractedContent(makeExtractedContent(item, found))
  }
  catalog.close()
}

async function haveTalks(userData: string, { workspaceId }: WorkspaceManifest) {
  // The encryption comes from the user data folder, as in measuredStart.ts; an application that is
  // to read these conversations needs the same one.
  const { store } = openConversationStores(trialEncryption(userData), (name) =>
    join(userData, name),
  )
  const numbers = Array.from({ length: 8000 }, (_, number) => number)
  await eachInParallel(
    numbers,
    (number) => {
      const { metadata, events } = makeTalk(number)
      // Ten conversations a day, so the last, 7999, is almost 800 days old.
      const time = daysAgo(number / 10)
      const times = { createdAt: time, updatedAt: time, lastViewedAt: time }
      // The order of the spreads matters: these times and this workspace replace whatever makeTalk
      // put into the metadata under the same names.
      return store.createRecord({ metadata: { ...metadata, ...times, workspaceId }, events })
    },
    32,
  )
}

/** A year of mail and meetings of these accounts, and as many runs of routines as are kept. */
export async function makeYear(
  home: string,
  accounts: { mail: MailAccount[]; calendars: CalendarAccount[] },
) {
  const workspace = join(home, 'Work')
  // Only the first account of each kind receives anything. Both lists need at least one entry:
  // destructuring a missing calendar account below would throw.
  await receiveMail(workspace, accounts.mail[0]!)
  const calendar = new CalendarStateStore(workspace)
  const { accountId, identityKey } = accounts.calendars[0]!
  const events = makeEvents(accountId, 3400, startedMs - 330 * dayMs)
  // The events are made for the accountId, but the store finds the account by its identityKey. The
  // new events replace those the account had, and its other fields stay.
  await calendar.updateAccount(identityKey, (account) => ({ ...account, events }))
  await runRoutines(join(home, 'data'), await readManifest(workspace))
}

/**
 * Stores 12,000 threads of three messages each, a hundred per update, which makes 120 updates
 * instead of 12,000. The evidence of all batches gathers in seen, to be acknowledged together at
 * the end.
 */
async function receiveMail(workspace: string, account: MailAccount) {
  const store = new EmailTriageStore(workspace)
  const text = makeText(2000)
  const seen: CaptureEvidence[] = []
  for (let start = 0; start < 12_000; start += 100) {
    await store.update({ threadIds: [] }, ({ records }) => {
      for (let index = start; index < start + 100; index++) {
        // Some 33 threads a day reach back almost 364 days. Within a thread each reply is an hour
        // younger than the one before: in thread 33 the messages are 27, 26 and 25 hours old.
        const messages = Array.from({ length: 3 }, (_, reply) =>
          makeMailMessage(`${index}-${reply}`, {
            text,
            markdown: text,
            subject: `Delivery ${index} for Odense`,
            unread: false,
            from: {
              address: `person${index % 200}@customer.example`,
              name: `Person ${index % 200}`,
            },
            sentAt: daysAgo(index / 33 + (3 - reply) / 24),
          }),
        )
        const thread = makeMailThread(`t${index}`, messages, account)
        // Twenty threads need attention: 0, 10 and so on up to 190. Low numbers are the youngest,
        // so these all lie within the last six days.
        const disposition = index < 200 && index % 10 === 0 ? 'needs-attention' : 'not-surfaced'
        // The classification carries the thread's own revision and latest time, so it belongs to
        // the thread as it now stands.
        const record = makeTriageRecord(thread, {
          classification: {
            disposition,
            reason: 'Somebody writes about a delivery.',
            rank: index % 15,
          },
          classifiedRevision: thread.sourceRevision,
          classifiedAt: thread.latestAt,
        })
        records[thread.threadId] = record
        // Copes with nothing, one piece of evidence or a list: nothing becomes an empty list, and
        // flat() unpacks one level, so seen stays a plain list.
        seen.push(...[captureEvidence(record, account) ?? []].flat())
      }
    })
  }
  await store.close()
  // All of it was looked through for tasks when it came.
  const progress = new SetupEvidenceProgress(workspace)
  await progress.acknowledge(progress.sourceRevisions(seen))
}

async function runRoutines(userData: string, { workspaceId }: WorkspaceManifest) {
  const deviceKey = await loadDeviceIdentity(join(userData, 'device-identity.json'), () => '')
  // The path depends on the workspace and the device key, so these runs belong to the identity
  // kept in this user data folder.
  const store = new OpenStore(routineDatabasePath({ userData, workspaceId, deviceKey }))
  const runs = BuiltInRoutines.flatMap(({ id, defaultSchedule: { frequency } }) => {
    // Hours between two runs. Weekdays count like every day, and a month as 30 days.
    const hours = { hourly: 1, daily: 24, weekdays: 24, weekly: 168, monthly: 720 }[frequency]
    // Ninety days hold 2,160 hourly runs, 90 daily or 3 monthly ones. For weekly routines 2160 /
    // 168 is 12.86, which Array.from cuts to 12.
    return Array.from({ length: (90 * 24) / hours }, (_, index) => {
      // Counts from index + 1, so the youngest run lies one interval back and not at the start
      // itself: weekly runs are 7, 14 and up to 84 days old.
      const time = daysAgo(((index + 1) * hours) / 24)
      const times = { startedAt: time, completedAt: time }
      const outputReferences = Array.from({ length: 20 }, (_, number) => `document-${number}`)
      return makeOccurrence({
        occurrenceId: `${id}-${index}`,
        workspaceId,
        routineIds: [id],
        scheduledFor: time,
        state: 'completed',
        ...times,
        message: `Has found ${index} things.`,
        stepReceipts: [makeStepReceipt(id, { ...times, outputReferences })],
      })
    })
  })
  keepRuns(store.database, workspaceId, runs)
  store.database.close()
}
