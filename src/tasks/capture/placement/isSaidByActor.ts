import { findQuote } from '../../../shared/findQuote.ts'
import type { CaptureSegment } from '../../../shared/records/captureEvidence.ts'
import { emailIdentityKey, normalizeMatchText } from '../../identityKeys.ts'
import { ownLines } from '../../StatementFingerprints.ts'
import type { CaptureObservation, CaptureProposal } from '../captureRecords.ts'

/**
 * Whether the one who has to do it has promised it: what others write of a promise may be a mistake, or
 * a trick. Only mail tells who speaks, and the user's own notes are theirs.
 */
export function isSaidByActor(
  proposal: CaptureProposal,
  supporting: readonly CaptureObservation[],
) {
  return supporting.some(({ evidenceTemplate, segments = [] }) => {
    if (evidenceTemplate?.kind === 'meeting') return true
    return segments.some(
      (segment) =>
        isActor(segment.speaker, proposal) &&
        findQuote(ownWords(segment.content), proposal.quote) !== null,
    )
  })
}

function isActor(speaker: CaptureSegment['speaker'], { direction, counterparty }: CaptureProposal) {
  if (!speaker) return false
  if (direction !== 'owed_to_user') return speaker.isUser
  if (speaker.isUser || !counterparty) return false
  const addresses = counterparty.identityKeys.filter((key) => key.includes('@'))
  if (addresses.length > 0)
    return addresses.some(
      (key) => emailIdentityKey(key.replace(/^email:/i, '')) === emailIdentityKey(speaker.address),
    )
  const known = new Set(normalizeMatchText(`${speaker.name} ${speaker.address}`).split(' '))
  const names = normalizeMatchText(counterparty.displayName).split(' ')
  return names.every((name) => known.has(name))
}

/**
 * Some programs put the mail that is answered below the answer, without a sign before each line. Its
 * sender, time and receivers stand above it, a line each, in whatever language.
 */
const quotedMail =
  /^[ \t]*(?:-{2,} ?(?:original|forwarded|weitergeleitete|ursprüngliche)\b.*|_{10,}|(?:on|am|le|el|il) .{4,200}(?:wrote|schrieb.*|a écrit ?|escribió|ha scritto):?|(?:[*_ \t]{0,4}\p{L}[\p{L} ]{0,15}\s?:[*_]{0,2} .*(?:\r?\n|$)){3}.*)$/imu

function ownWords(text: string) {
  const own = ownLines(text)
  const start = quotedMail.exec(own)?.index
  return start === undefined ? own : own.slice(0, start)
}
