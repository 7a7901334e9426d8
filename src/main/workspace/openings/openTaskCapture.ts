/*
 * Builds the task capture service from the services of the open workspace and registers it as the
 * handler and check of a routine. Evidence reaches it from mail and calendar through the
 * collector, from meeting notes and library transcripts as local sources, and from the set-up
 * through a port. Most needs are functions, so accounts, rights and the background profile are
 * looked up at each use. Tasks, policy and routine work have to stand before this runs, since they
 * are taken at once.
 */
import { identityFile } from '../../../shared/memory/workspaceLayout.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import { sourceAccessSchema, sourceResourceOf } from '../../../shared/records/sources.ts'
import { CaptureFiles } from '../../../tasks/capture/CaptureFiles.ts'
import type {
  CaptureNeeds,
  CaptureUser,
  SetupEvidence,
} from '../../../tasks/capture/CaptureNeeds.ts'
import { ConnectorReads } from '../../../tasks/capture/evidence/ConnectorReads.ts'
import {
  LibraryTranscriptEvidenceSource,
  MeetingNotesEvidenceSource,
} from '../../../tasks/capture/evidence/localSources.ts'
import { SetupEvidenceProgress } from '../../../tasks/capture/evidence/SetupEvidenceProgress.ts'
import { TaskCaptureSourceCollector } from '../../../tasks/capture/evidence/TaskCaptureSourceCollector.ts'
import { TaskCaptureRoutineHandler } from '../../../tasks/capture/routine/TaskCaptureRoutineHandler.ts'
import { taskCaptureCheck } from '../../../tasks/capture/routine/taskCaptureCheck.ts'
import { TaskCaptureService } from '../../../tasks/capture/TaskCaptureService.ts'
import { readInstructions } from '../../../workspace/readInstructions.ts'
import { announceTaskChange, suggestionsChanged } from '../announceTaskChange.ts'
import { creditCapturedTasks } from '../creditCapturedTasks.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceTaskCapture
  extends Pick<
    TaskCaptureService,
    'status' | 'activity' | 'hasPendingSetupEvidence' | 'pendingEvidenceRevision'
  > {
  ports: CapturePorts
}

interface CapturePorts {
  /** What the set-up has gathered of earlier times. Without it, the history has no tasks. */
  setupEvidence?: SetupEvidence
}

/** Finds tasks in what mail and calendar bring, so it comes after both. */
export async function openTaskCapture(opening: WorkspaceOpening): Promise<WorkspaceTaskCapture> {
  // Starts empty and is shared: the service reads it through a function at each use, and the
  // caller gets the same object. Evidence set on it after the opening therefore takes effect
  // without building the service anew.
  const ports: CapturePorts = {}
  const capture = new TaskCaptureService(captureNeeds(opening, ports))
  opening.onEnd(
    opening.routineWork.register('task-capture', {
      handler: new TaskCaptureRoutineHandler(capture),
      check: taskCaptureCheck(capture),
      // While the set-up's journey finds tasks itself, the answer is null instead of a revision.
      // Without a set-up the condition is undefined, and the capture service is asked as usual.
      pendingEvidence: async () =>
        opening.services.setup?.journey.findsTasks ? null : capture.pendingEvidenceRevision(),
    }),
  )
  return {
    ports,
    status: () => capture.status(),
    activity: (limit) => capture.activity(limit),
    hasPendingSetupEvidence: (range) => capture.hasPendingSetupEvidence(range),
    pendingEvidenceRevision: () => capture.pendingEvidenceRevision(),
  }
}

function captureNeeds(opening: WorkspaceOpening, ports: CapturePorts): CaptureNeeds {
  const { folder, manifest, application } = opening
  const { desktop, memory, runtime, shell } = application
  const { service: tasks, suggestions, participants } = opening.require('tasks')
  const { clock } = desktop
  const reads = new ConnectorReads()
  // The reads are watched from here until the opening ends, so this same object has to be the one
  // handed over below.
  opening.onEnd(opening.require('policy').governor.watchReads(reads))
  const timezone = () => shell.workspace.timezone()
  return {
    workspaceId: manifest.workspaceId,
    workspacePath: folder,
    clock,
    timezone,
    tasks,
    suggestions,
    participants,
    reads,
    registry: runtime.registry,
    files: new CaptureFiles(folder, suggestions, clock),
    user: (profile) => describeUser(opening, profile),
    async authorityKey(profile) {
      // A missing profile means the background one, read at the time of the call, so a changed
      // default counts from the next call on.
      const { providerId } = profile ?? shell.aiDefaults.backgroundProfile
      const { access } = opening.require('sources')
      const { externalAccounts } = await access.resolveAllowedConnectorAccess({
        providerId,
        localOnly: true,
      })
      // The whole account list as text serves as the key: two keys are equal only when the same
      // accounts come with the same details in the same order.
      return JSON.stringify(externalAccounts)
    },
    localSources: [
      new MeetingNotesEvidenceSource(memory),
      new LibraryTranscriptEvidenceSource(() => opening.services.library?.transcripts),
    ],
    setupEvidence: () => ports.setupEvidence,
    setupProgress: new SetupEvidenceProgress(folder),
    collector: openCollector(opening),
    async allowedConnectorTools(profile) {
      const { providerId } = profile ?? shell.aiDefaults.backgroundProfile
      // Taken from the schema's own list, so a connector added there is asked for here as well.
      const connectorIds = sourceAccessSchema.shape.connectorId.options
      const options = { providerId, localOnly: true, readOnly: true }
      return opening
        .require('connectors')
        .connected.allowedToolsForConnectors(connectorIds, options)
    },
    acquireLease: () =>
      runtime.capacity.acquireRunCapacity('obligation-capture', shell.aiDefaults.backgroundProfile),
    // Without an id the change concerns the suggestions as a whole; with one, that single task is
    // announced.
    changed: (obligationId) => announceTaskChange(opening, obligationId ?? suggestionsChanged),
    acceptedAutomatically: (ids) => creditCapturedTasks(opening, ids, 'automatic'),
  }
}

function openCollector(opening: WorkspaceOpening) {
  const { desktop, shell } = opening.application
  // Mail and calendar are looked up at each call, not held from the time when the collector was
  // built.
  const mail = () => opening.require('mail')
  const calendar = () => opening.require('calendar').router
  return new TaskCaptureSourceCollector({
    mail: {
      access: (profile) => mail().sources.access(profile),
      scan: (request) => mail().sources.scan(request),
    },
    calendar: {
      accounts: (profile) => calendar().accounts(profile),
      scan: (request) => calendar().scan(request),
    },
    knownMail: (accountIdentity, targets) =>
      mail().store.project({ accountIdentity, targets }, ({ records }) => Object.values(records)),
    inspect: (profile, accountId, connectorId) =>
      inspectAccount(opening, profile, { accountId, connectorId }),
    timezone: () => shell.workspace.timezone(),
    clock: desktop.clock,
  })
}

/** Null for an account or a connector that the user keeps from being read. */
async function inspectAccount(
  opening: WorkspaceOpening,
  { providerId }: RunProfile,
  { accountId, connectorId }: { accountId: string; connectorId: string },
) {
  const { connected } = opening.require('connectors')
  const { accounts } = await connected.buildConnectorAccountCatalog({ providerId, localOnly: true })
  // The id alone isn't enough: the account must also belong to the profile's provider and be
  // included.
  const account = accounts.find(
    ({ externalAccountId, runtimeProviderId, included }) =>
      externalAccountId === accountId && runtimeProviderId === providerId && included,
  )
  // Rights are kept for each connector of an account. If its mail is enabled with reading off, and
  // its calendar has both on, mail gives null here while the calendar can still be read.
  const isReadable = account?.resources.some(
    (resource) => resource.connectorId === connectorId && resource.enabled && resource.readEnabled,
  )
  if (!account || !isReadable) return null
  // Parsing throws when the record doesn't fit the schema, so null is left to mean an account or
  // connector that may not be read.
  return sourceAccessSchema.parse({
    providerId,
    connectorId,
    resource: sourceResourceOf(connectorId),
    accountId,
    identityRevision: account.identityRevisionHash,
  })
}

/** By the identity that the user has given at the beginning, and the accounts of their work. */
async function describeUser(
  opening: WorkspaceOpening,
  profile: RunProfile | undefined,
): Promise<CaptureUser> {
  const { shell } = opening.application
  const { providerId } = profile ?? shell.aiDefaults.backgroundProfile
  const { accounts } = await opening.require('sources').access.listMailAccounts(providerId)
  const [identity] = await readInstructions(opening.folder, [identityFile])
  // A line "- Executive: Ann Lee " gives "Ann Lee". With nothing after the colon the match is an
  // empty string, which the `||` below turns into null, just as when the file or the line is
  // missing.
  const name = /^- Executive:(.*)$/m.exec(identity ?? '')?.[1]?.trim()
  return { name: name || null, addresses: accounts.map(({ address }) => address) }
}
