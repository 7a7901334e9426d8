/*
 * Makes complete diagnostic records for tests, which name only the fields that matter to them.
 */
import type {
  DiagnosticEnvironment,
  DiagnosticRecord,
} from '../../src/shared/records/diagnostics.ts'

export function makeEnvironment(changes?: Partial<DiagnosticEnvironment>): DiagnosticEnvironment {
  return {
    appVersion: '1.2.3',
    buildId: 'unavailable',
    platform: 'linux',
    architecture: 'x64',
    shell: '1.2.3',
    shellRuntime: '20.19.0',
    packaged: false,
    ...changes,
  }
}

/**
 * The time is new on each call, but launch and sequence stay the same unless given. A given
 * `context` or `fields` replaces the whole object.
 */
export function makeRecord(changes?: Partial<DiagnosticRecord>): DiagnosticRecord {
  return {
    schemaVersion: 1,
    timestamp: new Date().toISOString(),
    launchId: '7d444840-9dc0-41d1-b245-5ffdce74fad2',
    sequence: 0,
    event: 'worker.ready',
    level: 'info',
    origin: 'main',
    component: 'worker',
    context: {},
    fields: {},
    ...changes,
  }
}
