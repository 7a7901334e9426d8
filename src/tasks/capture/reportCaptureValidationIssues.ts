/*
 * Turns a failed parse into diagnostics: the issues are first tallied by field, then one event
 * goes out per field with its count. Of an issue only the path is looked at.
 */
import type * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { captureFieldSchema, type DiagnosticFields } from '../../shared/records/diagnosticFields.ts'

/** Counts in which fields an answer of the model was invalid; the log gets none of its words. */
export function reportCaptureValidationIssues(
  { issues }: z.ZodError,
  validationPhase: DiagnosticFields['validationPhase'],
) {
  const counts = new Map<z.infer<typeof captureFieldSchema>, number>()
  for (const { path } of issues) {
    const [first, second, third] = path
    // The path proposals, 3, quote gives quote, and draft, title gives title; any other path gives
    // its first part. A name that the field schema does not accept is counted as other.
    const isOfProposal = first === 'proposals' && typeof second === 'number'
    const name = isOfProposal ? third : first === 'draft' ? second : first
    const field = captureFieldSchema.safeParse(name).data ?? 'other'
    counts.set(field, (counts.get(field) ?? 0) + 1)
  }
  for (const [validationField, count] of counts) {
    diagnostics.emit('capture.validation', {
      routineId: 'task-capture',
      validationPhase,
      validationField,
      count,
      failureCode: 'invalid-output',
    })
  }
}
