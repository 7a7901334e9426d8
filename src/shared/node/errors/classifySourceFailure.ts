import { classifyFailure } from '../../errors/classifyFailure.ts'
import type { SourceFailureStage } from '../../errors/sourceFailure.ts'
import { sha256Hex } from '../sha256Hex.ts'

/** Classifies a failure with the fingerprint by which a repeated failure is recognised. */
export function classifySourceFailure(failure: unknown, stage: SourceFailureStage, count = 1) {
  return classifyFailure(failure, stage, count, sha256Hex)
}
