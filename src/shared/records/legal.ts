/*
 * Ties a user's acceptance to the document versions in force. One function stamps a new acceptance
 * with both version constants, the other compares a given one with them, so changing either
 * constant makes earlier acceptances stale.
 */
import * as z from 'zod'
import { utcDateTimeSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

/** The Terms of Use and the Privacy Policy. */
export const legalDocumentKindSchema = z.enum(['terms', 'privacy'])
export type LegalDocumentKind = z.infer<typeof legalDocumentKindSchema>

export const currentTermsVersion = '2026-09-08.1'
export const currentPrivacyVersion = '2026-09-08.1'

/** Which documents the user accepted, and when. */
export const legalAcceptanceSchema = z.strictObject({
  termsVersion: trimmedText(40),
  privacyVersion: trimmedText(40),
  acceptedAt: utcDateTimeSchema,
})
export type LegalAcceptance = z.infer<typeof legalAcceptanceSchema>

export function isLegalAcceptanceCurrent(acceptance: LegalAcceptance | null | undefined) {
  // A missing acceptance yields `undefined`, which equals no version, and `&&` then skips the
  // unguarded second access.
  return (
    acceptance?.termsVersion === currentTermsVersion &&
    acceptance.privacyVersion === currentPrivacyVersion
  )
}

export function currentLegalAcceptance(time = new Date()): LegalAcceptance {
  return {
    termsVersion: currentTermsVersion,
    privacyVersion: currentPrivacyVersion,
    acceptedAt: time.toISOString(),
  }
}
