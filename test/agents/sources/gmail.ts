/*
 * Turns a search text in Gmail's syntax into a test for one complete message, and derives the
 * labels and the internet id that such a message shows. The query is cut into terms, each becomes
 * a predicate of its own, and a message is found when it meets them all and isn't hidden by its
 * folder.
 */
import { addressOf, type Mail } from './mailbox.ts'

const folders: Record<string, (mail: Mail) => boolean> = {
  inbox: ({ folder }) => folder === 'inbox',
  sent: ({ folder }) => folder === 'sent',
  draft: ({ folder }) => folder === 'drafts',
  drafts: ({ folder }) => folder === 'drafts',
  trash: ({ folder }) => folder === 'trash',
  spam: ({ folder }) => folder === 'spam',
  anywhere: () => true,
}

/** Says which messages a search in Gmail's own syntax finds. */
export function matchesGmailQuery(query: string): (mail: Mail) => boolean {
  // `-from:"Ben Ortiz" plan` gives two terms: minus `-`, field `from` and the quoted name, then
  // `plan` without a field. An empty query gives none, so it finds all outside trash and spam.
  const terms = [...query.matchAll(/(-?)(?:(\w+):)?("[^"]*"|\S+)/g)].map(
    ([, minus, field, value = '']) => {
      const isMeant = matchesTerm(field?.toLowerCase(), value.replaceAll('"', '').toLowerCase())
      return (mail: Mail) => isMeant(mail) !== (minus === '-')
    },
  )
  // `-in:spam` is cut out first, since excluding one folder must not bring the other hidden one
  // into view.
  const looksEverywhere = /\bin:(anywhere|trash|spam)\b/.test(query.replace(/-in:\w+/g, ''))
  return (mail) =>
    (looksEverywhere || !['trash', 'spam'].includes(mail.folder)) &&
    terms.every((isMeant) => isMeant(mail))
}

function matchesTerm(field: string | undefined, value: string): (mail: Mail) => boolean {
  // The caller has lowercased `value`, so lowering the text is enough; a missing text counts as
  // empty.
  const holds = (text: string | null | undefined) => (text ?? '').toLowerCase().includes(value)
  switch (field) {
    case 'in':
    case 'label':
      return folders[value] ?? (() => false)
    case 'is':
      return ({ unread }) => unread === (value === 'unread')
    case 'has':
      return ({ attachments }) => attachments.length > 0
    case 'from':
      return ({ from }) => holds(from)
    case 'to':
      return ({ to, cc }) => [...to, ...cc].some(holds)
    case 'subject':
      return ({ subject }) => holds(subject)
    case 'rfc822msgid':
      return (mail) => holds(internetId(mail))
    case 'after':
      return ({ at }) => new Date(at) >= dateOf(value)
    case 'before':
      return ({ at }) => new Date(at) < dateOf(value)
    case 'newer_than':
      // `2d` is read as 2, so the limit is 2 × 86,400,000 = 172,800,000 ms.
      return ({ at }) => Date.now() - Date.parse(at) < Number.parseInt(value, 10) * 86_400_000
    default:
      return (mail) => [mail.subject, mail.text, mail.html, mail.from, ...mail.to].some(holds)
  }
}

/** A day as 2030/05/01, or seconds since 1970. */
function dateOf(value: string) {
  return /^\d{9,}$/.test(value) ? new Date(Number(value) * 1000) : new Date(value)
}

export function internetId({ id, from }: Pick<Mail, 'id' | 'from'>) {
  return `<${id.replaceAll('=', '')}@${addressOf(from).split('@')[1]}>`
}

export function labelsOf({ folder, unread }: Mail) {
  const names = { inbox: 'INBOX', sent: 'SENT', drafts: 'DRAFT', trash: 'TRASH', spam: 'SPAM' }
  // The archive has no label, and `names` has no entry for it: a read message there gives an empty
  // list.
  return [...(folder === 'archive' ? [] : [names[folder]]), ...(unread ? ['UNREAD'] : [])]
}
