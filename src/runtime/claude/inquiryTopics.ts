/*
 * Describes three questions to Claude, about models, skills and usage, by what differs between
 * them: the time an answer holds, the time to wait, the wording of each way to fail, and the shape
 * of an empty report. It keeps no state, so whoever asks the questions can treat all three alike.
 */
import type { ModelCatalog, SkillCatalog, UsageReport } from '../../shared/records/runtimeStatus.ts'
import type { Question } from './AgentInquiry.ts'

/** What all reports have in common that say why there is no answer. */
export type UnavailableReport = Pick<
  ModelCatalog,
  'schemaVersion' | 'providerId' | 'providerDisplayName' | 'message' | 'generatedAt'
> & { status: 'unavailable' }

export interface InquiryTopic<Report> {
  type: Question['type']
  /** How long an answer holds. */
  holdsMs: number
  /** How long somebody waits for one. */
  limitMs: number
  /**
   * Adds to the common part whatever fields this report has of its own, so that a report without
   * an answer still has its full shape.
   */
  unavailable(common: UnavailableReport): Report
  /** What the user is told when there is none. */
  failed: string
  /**
   * The wait passed limitMs.
   */
  late: string
  crashed: string
  stopped: string
}

/**
 * Holds for ten minutes, against one minute for skills and usage.
 */
export const modelTopic: InquiryTopic<ModelCatalog> = {
  type: 'model-catalog',
  holdsMs: 600_000,
  limitMs: 15_000,
  unavailable: (common) => ({ ...common, models: [] }),
  failed: 'Claude model discovery failed.',
  late: 'Claude model discovery timed out. Automatic selection remains available.',
  crashed: 'The Claude runtime stopped during model discovery.',
  stopped: 'Claude model discovery stopped before it completed.',
}

export const skillTopic: InquiryTopic<SkillCatalog> = {
  type: 'skill-catalog',
  holdsMs: 60_000,
  limitMs: 15_000,
  unavailable: (common) => ({ ...common, skills: [] }),
  failed: 'Claude skill discovery failed.',
  late: 'Claude skill discovery timed out.',
  crashed: 'The Claude runtime stopped during skill discovery.',
  stopped: 'Claude skill discovery stopped before it completed.',
}

/**
 * Waits 45 seconds, three times as long as the other two.
 */
export const usageTopic: InquiryTopic<UsageReport> = {
  type: 'usage',
  holdsMs: 60_000,
  limitMs: 45_000,
  // Null and empty lists stand for values that are not known, not for a usage of zero.
  unavailable: (common) => ({
    ...common,
    subscriptionLabel: null,
    windows: [],
    extraUsage: null,
    attribution: [],
    experimental: false,
  }),
  failed: 'Claude usage could not be loaded.',
  late: 'Claude usage took too long to load. Try refreshing it.',
  crashed: 'The Claude runtime stopped while loading usage.',
  stopped: 'Claude usage stopped loading before it completed.',
}
