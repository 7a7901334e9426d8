import { makerHosts } from '../../../../../shared/makerHosts.ts'
import {
  currentPrivacyVersion,
  currentTermsVersion,
  type LegalDocumentKind,
} from '../../../../../shared/records/legal.ts'
import privacyPolicy from './privacy-policy.md?raw'
import termsOfUse from './terms-of-use.md?raw'

interface LegalDocument {
  kind: LegalDocumentKind
  title: string
  /** Only a new version asks the users again, however the text changes. */
  version: string
  /** As it is shown. */
  effectiveDate: string
  /** Begins with the title and the effective date. */
  markdown: string
}

const withMakerLinks = (markdown: string) =>
  markdown.replaceAll('{{maker}}', `https://${makerHosts[0]}`)

export const LegalDocuments: Record<LegalDocumentKind, LegalDocument> = {
  terms: {
    kind: 'terms',
    title: 'Terms of Use',
    version: currentTermsVersion,
    effectiveDate: 'September 8, 2026',
    markdown: withMakerLinks(termsOfUse),
  },
  privacy: {
    kind: 'privacy',
    title: 'Privacy Policy',
    version: currentPrivacyVersion,
    effectiveDate: 'September 8, 2026',
    markdown: withMakerLinks(privacyPolicy),
  },
}
