import { identityFile, preferencesFile, profileFile } from '../shared/memory/workspaceLayout.ts'
import { communicationStyleSchema } from '../shared/records/communication.ts'
import type { OnboardingIdentity } from '../shared/records/setupJourney.ts'
import type { TimezonePreference } from '../shared/records/timezones.ts'

/** The documents that tell the assistant about its user, by file name. */
export function contextDocuments(identity: OnboardingIdentity) {
  const { style, length, tone, challenge, custom } = communicationStyleSchema.parse(
    identity.communication,
  )
  const communication = JSON.stringify({ style, length, tone, challenge, custom })
  const executive = oneLine(identity.executiveName)
  return {
    [identityFile]: identityDocument(identity),
    [profileFile]: contextDocument('profile', 'Executive profile', [
      `## About ${executive}`,
      '',
      'Add lasting details about your background, your work and your goals. Operating rules do not belong here.',
    ]),
    [preferencesFile]: contextDocument(
      'preferences',
      'Preferences',
      ['Add stable preferences for how you work, write, decide and want to be briefed.'],
      [`communication: ${communication}`],
    ),
  }
}

export function customInstructionsDocument() {
  return instructionDocument(
    ['id: tav-custom-instructions', 'contextKind: overrides'],
    'Custom instructions',
    [
      'Add your own exceptions and working instructions here. Identity, profile and preferences have files of their own.',
    ],
  )
}

export function identityDocument({
  executiveName,
  tavrinName,
  timezone,
}: Pick<OnboardingIdentity, 'tavrinName' | 'timezone'> & { executiveName?: string }) {
  return contextDocument('identity', 'Identity', [
    ...(executiveName ? [`- Executive: ${oneLine(executiveName)}`] : []),
    `- Tavrin: ${tavrinName}`,
    `- Timezone: ${timezoneWords(timezone)}`,
  ])
}

/** Brings the first time-zone line up to date. A document without one stays as it is. */
export function writeTimezoneLine(document: string, timezone: TimezonePreference) {
  return document.replace(/^- Timezone:.*$/m, () => `- Timezone: ${timezoneWords(timezone)}`)
}

/** Brings the line with the assistant's name up to date, or adds it where it belongs. */
export function writeAssistantNameLine(document: string | undefined, name: string) {
  const line = `- Tavrin: ${name}`
  const section = `# Working relationship\n\n${line}`
  if (document === undefined)
    return instructionDocument(['id: tav-custom-instructions'], 'Working relationship', [line])
  // Functions as replacements: a name may hold "$&" and the like.
  if (/^- Tavrin:/m.test(document)) return document.replace(/^- Tavrin:.*$/m, () => line)
  const heading = /^# Working relationship[^\S\r\n]*$/m
  if (heading.test(document)) return document.replace(heading, (found) => `${found}\n\n${line}`)
  return `${document.trimEnd()}\n\n${section}\n`
}

function contextDocument(kind: string, heading: string, body: string[], fields: string[] = []) {
  return instructionDocument([`id: tav-${kind}`, `contextKind: ${kind}`, ...fields], heading, body)
}

/** The fields after the id come last, behind those that every instruction document has. */
function instructionDocument([id, ...fields]: string[], heading: string, body: string[]) {
  const frontmatter = ['---', id, 'type: instruction', 'schemaVersion: 1', ...fields, '---']
  return `${[...frontmatter, '', `# ${heading}`, '', ...body].join('\n')}\n`
}

function timezoneWords(timezone: TimezonePreference) {
  return timezone === 'system' ? "System (follow the computer's time zone)" : timezone
}

/** A name must not add lines, and with them instructions, to a document. */
function oneLine(name: string) {
  return name.replace(/\s+/g, ' ').trim()
}
