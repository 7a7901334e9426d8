/*
 * Wires up memory health: a worker client does the inspecting, scans and repairs work through it,
 * and judgments, tidying, exceptions and exports build on these. They share one ports object and
 * one way to read the policy. Interrupted repairs are recovered before the memory tools get to use
 * the scans and before the first scan is asked for. At the end of the workspace the worker, the
 * scans and the tools' link to them are released.
 */
import { join } from 'node:path'
import { HealthExceptions } from '../../../health/HealthExceptions.ts'
import { HealthExports } from '../../../health/HealthExports.ts'
import type { HealthPorts } from '../../../health/HealthPorts.ts'
import { inspectAssertions } from '../../../health/inspectAssertions.ts'
import { HealthFindingAdjudicator } from '../../../health/judgments/HealthFindingAdjudicator.ts'
import { HealthJudgments } from '../../../health/judgments/HealthJudgments.ts'
import { HealthRepairs } from '../../../health/repairs/HealthRepairs.ts'
import { HealthScans } from '../../../health/scans/HealthScans.ts'
import { MemoryTidy } from '../../../health/tidy/MemoryTidy.ts'
import { MemoryHealthWorkerClient } from '../../../health/worker/MemoryHealthWorkerClient.ts'
import { RunProfilePins } from '../../../runtime/profiles/RunProfilePins.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createDecisions, type WorkspaceDecisions } from './createDecisions.ts'
import { createTaskControls } from './createTaskControls.ts'

export interface WorkspaceHealth {
  worker: MemoryHealthWorkerClient
  scans: HealthScans
  repairs: HealthRepairs
  /** What the AI says of doubtful findings. */
  judgments: HealthJudgments
  tidy: MemoryTidy
  exceptions: HealthExceptions
  exports: HealthExports
  /** What memory reviews leave to the user. */
  decisions: WorkspaceDecisions
  /** Whoever has something for memory health puts it here, and takes it out at its end. */
  ports: HealthPorts
}

/** Looks after the memory. Without it nothing is checked or tidied. */
export async function openHealth(opening: WorkspaceOpening): Promise<WorkspaceHealth> {
  const { folder: workspace, manifest, application } = opening
  const { desktop, deviceKey, memory, memoryTools, manager, userData, sendToWindow } = application
  const { runtime, shell } = application
  const { workspaceId } = manifest
  // The workspace id is hashed for the folder name: 64 hexadecimal characters, whatever characters
  // the id has. Snapshots lie in the user data, outside the workspace folder.
  const place = {
    workspaceRoot: workspace,
    deviceKey,
    snapshotFolder: join(userData('health-snapshots'), sha256Hex(workspaceId)),
  }
  const worker = new MemoryHealthWorkerClient(desktop.services, place, memory)
  opening.onEnd(() => worker.dispose())
  // The same object goes to scans, repairs and the others, so what is put in later is seen by all
  // of them. Replacing it with a copy for one of them would break that.
  const ports: HealthPorts = { tasks: createTaskControls(opening) }
  // Fetched at each call, so a check uses the policy as it stands then, and 'policy' isn't
  // required while opening.
  const policy = () => opening.require('policy').authority.readPolicy()
  const scans = new HealthScans({
    workspace,
    memory,
    worker,
    policy,
    clock: desktop.clock,
    ports,
    announce: (progress) => sendToWindow('health.progress', progress),
  })
  opening.onEnd(() => scans.close())
  const repairs = new HealthRepairs({
    workspace,
    deviceKey,
    memory,
    manager,
    worker,
    scans,
    policy,
    ports,
  })
  const adjudicator = new HealthFindingAdjudicator({
    memory,
    registry: runtime.registry,
    capacity: runtime.capacity,
    workspaceId,
    workspacePath: workspace,
    // A pinned profile goes before the background default. As it is looked up per call, judgments
    // follow a change of settings.
    profile: () => RunProfilePins.current ?? shell.aiDefaults.backgroundProfile,
  })
  const needs = { memory, worker, scans, repairs, policy, ports }
  const judgments = new HealthJudgments({ ...needs, adjudicator })
  // Nobody may see half a repair. What can't be taken back now is tried again before the next one.
  await repairs.recover().catch((failure) => diagnostics.capture('maintenance.failed', failure))
  // From here on the memory tools can reach the scans, which is why it comes after the recovery.
  // The returned function goes to onEnd to undo the link.
  opening.onEnd(memoryTools.configureHealth(scans, { inspect: inspectAssertions }, worker))
  // Memory may have changed while the workspace was closed, so earlier results can't be taken as
  // current.
  scans.invalidateSoon('open')
  return {
    worker,
    scans,
    repairs,
    judgments,
    tidy: new MemoryTidy({ ...needs, judgments }),
    exceptions: new HealthExceptions({ workspaceId, worker, scans, ports }),
    exports: new HealthExports(worker),
    decisions: await createDecisions(opening, ports),
    ports,
  }
}
