import * as z from 'zod'
import {
  currentPrivacyVersion,
  currentTermsVersion,
  legalAcceptanceSchema,
  legalDocumentKindSchema,
} from '../records/legal.ts'
import { event, request } from './channel.ts'

export const legalChannels = {
  // The user accepts what the window showed, so only the current versions can be accepted.
  'legal.accept': request(
    z.strictObject({
      termsVersion: z.literal(currentTermsVersion),
      privacyVersion: z.literal(currentPrivacyVersion),
    }),
    legalAcceptanceSchema,
  ),

  'legal.open': event(z.strictObject({ document: legalDocumentKindSchema })),
}
