import type { BriefingEvidence } from '../../../../shared/records/briefing.ts'

/** In a brief, the ids of its sources become small numbers: those of the list below it. */
export function numberEvidenceMarkers(
  markdown: string,
  sources: readonly Pick<BriefingEvidence, 'evidenceId'>[],
) {
  const numbers = new Map(sources.map(({ evidenceId }, index) => [evidenceId, index + 1]))
  if (numbers.size === 0) return markdown
  // One id may begin like another, as "mail-1" and "mail-12": the longest is tried first.
  const ids = [...numbers.keys()].toSorted((a, b) => b.length - a.length)
  const anyId = new RegExp(ids.map(escapePattern).join('|'), 'g')
  return markdown.replace(anyId, (id) => superscript(numbers.get(id)!))
}

const superscript = (number: number) =>
  String(number).replace(/\d/g, (digit) => '⁰¹²³⁴⁵⁶⁷⁸⁹'[Number(digit)]!)

const escapePattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')
