/*
 * Bundles the store, the mail source, the AI and the clock that triage code receives as one
 * argument; the `Pick` types keep each dependency to the methods used, so that a small object can
 * stand in for it.
 */
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MailSourceRouter } from '../MailSourceRouter.ts'
import type { EmailContextSelector } from './judging/EmailContextSelector.ts'
import type { EmailTriageReasoner } from './judging/EmailTriageReasoner.ts'
import type { EmailTriageStore } from './state/EmailTriageStore.ts'

/** What all parts of the triage share. */
export interface TriageContext {
  store: EmailTriageStore
  source: MailSourceRouter
  reasoner: Pick<EmailTriageReasoner, 'run' | 'draft'>
  memories: Pick<EmailContextSelector, 'prepare' | 'select' | 'context' | 'contextOf' | 'forget'>
  clock: Pick<SystemClock, 'now'>
  /** After each step that is saved. */
  changed(): void
}
