import {
  type SourceFailure,
  type SourceFailureCode,
  type SourceFailureStage,
  sourceFailureCodeSchema,
} from '../../errors/sourceFailure.ts'
import { classifySourceFailure } from './classifySourceFailure.ts'

const knownCodes = new Map<string, { stage?: SourceFailureStage; code: SourceFailureCode }>([
  ...sourceFailureCodeSchema.options.map((code) => [code, { code }] as const),
  ['rate-limited', { code: 'rate-limit' }],
  ['invalid-evidence', { code: 'invalid-output' }],
  ['connector-unavailable', { stage: 'scan', code: 'not-found' }],
  ['incomplete-coverage', { stage: 'scan', code: 'incomplete' }],
  ['policy-blocked', { code: 'permission' }],
  ['permission-denied', { code: 'permission' }],
  ['structured-output-missing', { code: 'invalid-output' }],
  ['structured-output-retries-exhausted', { code: 'invalid-output' }],
  ['invalid-structured-output', { code: 'invalid-output' }],
  ['budget-reached', { code: 'run-limit' }],
  ['usage-exhausted', { code: 'rate-limit' }],
  ['network', { code: 'unavailable' }],
])

/** For codes that say little themselves: used when the error that came with them says no more. */
const fallbackCodes = new Map<string, SourceFailureCode>([
  ['provider', 'provider-stopped'],
  ['runtime-failed', 'provider-stopped'],
  ['runtime-capacity', 'unavailable'],
  ['runtime-unavailable', 'unavailable'],
])

/** Reads the code with which an AI run or a routine stage ended, and the error that came with it. */
export function mapRuntimeFailureCode(runtimeCode: string, error: unknown): SourceFailure {
  const known = knownCodes.get(runtimeCode)
  if (known) return { stage: 'runtime', count: 1, ...known }
  const failure = classifySourceFailure(error, 'runtime')
  const fallback = fallbackCodes.get(runtimeCode)
  return failure.code === 'unknown' && fallback ? { ...failure, code: fallback } : failure
}
