/*
 * Turns an answer given in separate fields into one Markdown brief, and a Markdown brief into a
 * plain summary.
 */
import { cleanBriefingText, cleanBriefingTexts } from './cleanBriefingText.ts'

/** For models that answer in fields instead of a text. */
const sections = [
  ['Why this meeting exists', 'purpose'],
  ['Why it matters', 'importance'],
  ['Attendee background', 'attendeeBackground'],
  ['Your relationship', 'relationshipContext'],
  ['Suggested approach', 'suggestedApproach'],
  ['Useful questions', 'usefulQuestions'],
  ['Watchouts', 'watchouts'],
] as const

export function briefSectionsMarkdown(item: Record<string, unknown>) {
  const parts = sections.flatMap(([heading, field]) => {
    const body = bodyOf(item[field])
    return body ? [`## ${heading}\n\n${body}`] : []
  })
  return cleanBriefingText(parts.join('\n\n'), 24_000)
}

/**
 * Items become bullets; without any, the value is tried as plain text, and an empty result drops
 * the section.
 */
function bodyOf(value: unknown) {
  const items = cleanBriefingTexts(value, 20, 1000)
  return items.length ? items.map((item) => `- ${item}`).join('\n') : cleanBriefingText(value, 4000)
}

/**
 * Line markers go before whitespace is joined, because their patterns need line starts: "##
 * Goals\n- **Renew** it" becomes "Goals Renew it".
 */
export function summaryFromMarkdown(markdown: string) {
  const text = markdown
    .replace(/^#{1,6} /gm, '')
    .replace(/^[-*+] /gm, '')
    .replace(/[*_`>#]/g, '')
    .replace(/\s+/g, ' ')
  return cleanBriefingText(text, 2000)
}
