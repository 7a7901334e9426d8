/*
 * Turns observations into tagged text for the model, with each timestamp given both as recorded
 * and in the user's local time. Outside text is escaped before it is placed between tags, so the
 * tags written here remain the real borders.
 */
import { escapeEvidenceAttribute, escapeOutsideText } from '../../../shared/outsideText.ts'
import type { CaptureObservation } from '../captureRecords.ts'

/** Evidence as the model reads it. Nobody's words can end their own element and speak as another. */
export function renderUntrustedEvidence(
  observations: readonly CaptureObservation[],
  timezone: string,
) {
  // One formatter serves the whole rendering, for the observations as well as their segments.
  const localTime = localTimes(timezone)
  return observations
    .map((observation) => {
      const { evidenceTemplate: template, occurredAt, operationKey } = observation
      // The template's source id is preferred, then the operation key, then the tool name, so the
      // element has an id even without a template.
      const tag = openingTag('untrusted-evidence', {
        'source-id': template?.sourceId ?? operationKey ?? observation.providerToolName,
        'document-id': template?.documentId ?? '',
        'occurred-at': occurredAt,
        'local-time': localTime(occurredAt),
        label: template?.label ?? observation.capability,
      })
      return `${tag}\n${bodyOf(observation, localTime)}\n</untrusted-evidence>`
    })
    .join('\n\n')
}

function bodyOf(observation: CaptureObservation, localTime: (time: string) => string) {
  const { segments, evidenceTemplate, output, runtimeProviderId, externalAccountId } = observation
  // An empty list of segments counts as none, and the whole output is written instead.
  if (segments?.length)
    return segments
      .map(({ occurredAt, context, content }) => {
        const times = { 'occurred-at': occurredAt, 'local-time': localTime(occurredAt) }
        // Drops what is undefined but keeps an empty string, which leaves an empty line.
        const lines = [context, content].filter((text) => text !== undefined)
        const text = escapeOutsideText(lines.join('\n'))
        return `${openingTag('source-item', times)}\n${text}\n</source-item>`
      })
      .join('\n\n')
  // Without a template the tag says little about the origin, so provider, account and input are
  // written along with the output.
  const value = evidenceTemplate
    ? output
    : {
        provider: runtimeProviderId,
        account: externalAccountId,
        input: observation.input,
        output,
      }
  return escapeOutsideText(typeof value === 'string' ? value : JSON.stringify(value))
}

/**
 * Escapes the values but not the names, which must therefore be fixed in the code.
 */
function openingTag(name: string, attributes: Record<string, string>) {
  const written = Object.entries(attributes).map(
    ([attribute, value]) => ` ${attribute}="${escapeEvidenceAttribute(value)}"`,
  )
  return `<${name}${written.join('')}>`
}

/** Making one takes longer than to write a whole document with it. */
const formats = new Map<string, Intl.DateTimeFormat>()

/** With the weekday, since mails say "on Friday". */
export function localTimes(timeZone: string) {
  const format =
    formats.get(timeZone) ??
    new Intl.DateTimeFormat('en-GB', {
      timeZone,
      weekday: 'long',
      year: 'numeric',
      month: 'long',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    })
  formats.set(timeZone, format)
  return (time: string) => {
    const at = new Date(time)
    // Formatting an invalid date would throw, so a bad timestamp costs its local time and not the
    // whole rendering.
    return Number.isNaN(at.getTime()) ? '' : format.format(at)
  }
}
