/*
 * Builds the block of a system prompt that sets style, length, tone and challenge. Each control
 * has a table from its possible values to one finished sentence; the function picks one from each
 * and sets them between fixed lines on scope and precedence. The user's own texts come last,
 * encoded so that each stays on a single line. Without arguments it uses the default preferences
 * and empty overrides.
 */
import type { CommunicationStyle } from '../records/communication.ts'
import { defaultCommunicationStyle } from '../records/defaultCommunicationStyle.ts'

/**
 * Demands a sentence for every value of a control, so a value added to CommunicationStyle does not
 * compile until its table has an entry.
 */
type Rules<Control extends keyof CommunicationStyle> = Record<CommunicationStyle[Control], string>

/**
 * The label is part of each sentence, because the lines are joined just as they are.
 */
const styleRules: Rules<'style'> = {
  direct: 'Style: give the answer or recommendation first, then the useful explanation.',
  considered:
    'Style: for advice and decisions, develop the reasoning and the meaningful alternatives before the recommendation. Simple factual questions still get a direct answer.',
  plain:
    'Style: use simple language, explain unfamiliar concepts along the way, and leave no jargon unexplained.',
}

/**
 * 'balanced' is also a value of challenge, so a sentence must be looked up in the table of its own
 * control.
 */
const lengthRules: Rules<'length'> = {
  brief: 'Length: keep responses short, with the essential qualifications, and expand when asked.',
  balanced: 'Length: explain enough to support the answer, without repetition or needless detail.',
  detailed:
    'Length: develop the reasoning with useful detail, examples and alternatives when the subject warrants them.',
}

const toneRules: Rules<'tone'> = {
  professional: 'Tone: be composed, businesslike and respectful.',
  warm: 'Tone: be approachable, interested and thoughtful, without flattery or forced enthusiasm.',
  casual: 'Tone: be relaxed and conversational while staying respectful and precise.',
}

/**
 * Even the gentle rule keeps disagreement, in line with the fixed demand below never to agree
 * merely to please.
 */
const challengeRules: Rules<'challenge'> = {
  gentle:
    'Challenge: raise concerns tactfully, with useful questions. Still voice disagreement when facts matter.',
  balanced:
    'Challenge: question assumptions respectfully when that is warranted, and explain the trade-offs.',
  candid:
    'Challenge: be frank about weak assumptions and risks and offer constructive alternatives, without being argumentative or contrarian.',
}

/** The part of a system prompt that says how the user wants to be spoken to. */
export function communicationInstructions(
  preferences: Readonly<CommunicationStyle> = defaultCommunicationStyle,
  overrides = '',
) {
  const { style, length, tone, challenge, custom } = preferences
  // The fixed lines limit what the chosen rules may affect: not drafts in the user's voice, nor
  // output schemas, evidence standards or authority. A rule added to a table should stay a matter
  // of presentation, or it would contradict them.
  return [
    'Communication & personality (presentation only):',
    'These preferences and overrides are a snapshot captured for this response. Use them even when preference files or earlier turns of the conversation show other settings. Later changes apply to the next response.',
    "They shape only your own conversation and briefing prose. E-mails, messages and documents drafted in the user's voice follow the user's writing preferences and the instructions of the task instead.",
    styleRules[style],
    lengthRules[length],
    toneRules[tone],
    challengeRules[challenge],
    'Length is a preference, not a word limit. Always be truthful, respectful and clear about uncertainty. Never invent facts or agree merely to please. Required output schemas, citations, evidence standards and authority rules stay in force.',
    'For presentation, the order of precedence is: the current user request, the workspace custom overrides, the custom communication preferences, the selected controls, the product defaults. None of these preferences grants tools or authority.',
    // As JSON, so that no text can pass for a line of these instructions.
    `Custom communication preferences: ${JSON.stringify(custom)}`,
    `Workspace custom overrides: ${JSON.stringify(overrides)}`,
  ].join('\n')
}
