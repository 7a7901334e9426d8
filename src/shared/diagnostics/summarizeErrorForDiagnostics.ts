import * as z from 'zod'
import { classifyFailure } from '../errors/classifyFailure.ts'
import {
  type DiagnosticErrorSummary,
  diagnosticErrorKindSchema,
  diagnosticErrorSummarySchema,
  diagnosticFrameSchema,
  diagnosticSystemCodeSchema,
} from '../records/diagnostics.ts'

/** What the log may keep of any thrown value. Never fails. */
export function summarizeErrorForDiagnostics(failure: unknown): DiagnosticErrorSummary {
  try {
    const { name, code, status, statusCode, stack }: Record<string, unknown> = Object(failure)
    const kind = failure instanceof z.ZodError ? 'ValidationError' : known(kindSchema, name)
    const classified = classifyFailure(failure, 'runtime')
    const isAbort = name === 'AbortError' || code === 'ABORT_ERR'
    return diagnosticErrorSummarySchema.parse({
      kind: kind ?? 'Unknown',
      code: isAbort ? 'cancelled' : kind === 'ProductError' ? code : undefined,
      cause: classified.code,
      systemCode: known(diagnosticSystemCodeSchema, code),
      httpStatus:
        known(failedStatusSchema, status ?? statusCode) ??
        known(failedStatusSchema, classified.httpStatus),
      providerCode: classified.providerCode,
      frames: ownFrames(stack),
    })
  } catch {
    return { kind: 'Unknown', cause: 'unknown', frames: [] }
  }
}

const kindSchema = diagnosticErrorKindSchema
const failedStatusSchema = diagnosticErrorSummarySchema.shape.httpStatus

function known<T>(schema: z.ZodType<T>, value: unknown) {
  return schema.safeParse(value).data
}

const framePattern = /[/\\]([\w-]+)\.js:(\d+):(\d+)\)?$/
/** The build gives the names of the page's files a suffix that changes with their content. */
const pageFilePattern = /^(index(?:-\w+)??)-[\w-]{8}$/

/** The stack's frames in the system's own program files, without the folders that they lie in. */
function ownFrames(stack: unknown) {
  if (typeof stack !== 'string') return []
  return stack
    .slice(0, 16_000)
    .split('\n')
    .slice(1, 30)
    .flatMap((line) => {
      const [, file = '', row, column] = framePattern.exec(line) ?? []
      const frame = `${file.replace(pageFilePattern, '$1')}:${row}:${column}`
      return known(diagnosticFrameSchema, frame) ?? []
    })
    .slice(0, 20)
}
