/*
 * Opens the health database of one workspace on one device and hands the same connection to the
 * stores for findings, repairs and activity. Exceptions and scan snapshots live outside it, as
 * plain files. Because the connection is shared, closing this object ends those three stores too.
 */
import { join } from 'node:path'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { setAside } from '../../shared/node/storage/openDatabase.ts'
import { ActivityStore } from './ActivityStore.ts'
import { ExceptionFile } from './ExceptionFile.ts'
import { FindingStore } from './FindingStore.ts'
import { type HealthDatabase, openHealthDatabase } from './openHealthDatabase.ts'
import { countOpenWork, openWorkRevision } from './openWork.ts'
import { RepairStore } from './RepairStore.ts'
import { ScanSnapshots } from './ScanSnapshots.ts'

export interface StoreLocation {
  workspaceRoot: string
  deviceKey: string
  snapshotFolder: string
}

/** All that is kept of a workspace's health. The database belongs to this computer. */
export class HealthReportStore {
  readonly findings: FindingStore
  readonly repairs: RepairStore
  readonly activity: ActivityStore
  readonly exceptions: ExceptionFile
  readonly snapshots: ScanSnapshots
  #database: HealthDatabase
  #file: string

  constructor({ workspaceRoot, deviceKey, snapshotFolder }: StoreLocation) {
    const folder = join(workspaceRoot, productFolder, 'health')
    // The device key is part of this path but not of the one for exceptions.json, so the
    // exceptions don't depend on the device.
    this.#file = join(folder, deviceKey, 'health.sqlite')
    this.#database = openHealthDatabase(this.#file)
    this.findings = new FindingStore(this.#database)
    this.repairs = new RepairStore(this.#database)
    this.activity = new ActivityStore(this.#database)
    this.exceptions = new ExceptionFile(join(folder, 'exceptions.json'))
    this.snapshots = new ScanSnapshots(snapshotFolder)
  }

  openWork() {
    return countOpenWork(this.#database)
  }

  openWorkRevision(withJudgments: boolean) {
    return openWorkRevision(this.#database, withJudgments)
  }

  close() {
    // A snapshot still waiting for its quiet time is cancelled here and never written.
    this.snapshots.end()
    this.#database.close()
  }

  /** Makes room for a new database, and keeps the damaged one. */
  setAside() {
    // The connection has to be closed before its file is set aside. Afterwards the stores hold a
    // closed connection, so a new object is needed to go on.
    this.close()
    setAside(this.#file)
  }
}
