import { setImmediate as nextTurn } from 'node:timers/promises'
import * as z from 'zod'
import { parseJson } from '../../parseJson.ts'
import {
  type DiagnosticEnvironment,
  type DiagnosticRecord,
  diagnosticEnvironmentSchema,
  diagnosticRecordSchema,
} from '../../records/diagnostics.ts'

// A segment is a file of the log: a header, then one record a line.

const headerSchema = z.strictObject({
  header: z.literal(1),
  environment: diagnosticEnvironmentSchema,
})

export interface SegmentContent {
  records: DiagnosticRecord[]
  environments: DiagnosticEnvironment[]
  /** Lines that cannot be read, such as one that its process did not live to finish. */
  invalid: number
}

export function renderHeader(environment: DiagnosticEnvironment) {
  return `${JSON.stringify({ header: 1, environment })}\n`
}

export function renderRecord(record: DiagnosticRecord) {
  return `${JSON.stringify(record)}\n`
}

/** Records may only name the operations that exist, so that no other text comes in this way. */
export async function parseSegment(text: string, operations: ReadonlySet<string>) {
  const content: SegmentContent = { records: [], environments: [], invalid: 0 }
  for (const [index, line] of text.split('\n').entries()) {
    // The process that reads the log also answers the window.
    if (index % 500 === 499) await nextTurn()
    if (line === '') continue
    const value = parseJson(line)
    if (line.startsWith('{"header"')) {
      const { data } = headerSchema.safeParse(value)
      if (data) content.environments.push(data.environment)
      else content.invalid++
    } else {
      const { data } = diagnosticRecordSchema.safeParse(value)
      if (data && (!data.operation || operations.has(data.operation))) content.records.push(data)
      else content.invalid++
    }
  }
  return content
}
