/*
 * Puts a complete message into Outlook's field names, with the whole body or a short preview, and
 * maps Outlook's folder names to those of the mailbox. People are split into name and address on
 * the way.
 */
import { internetId } from './gmail.ts'
import { addressOf, type Mail, type MailFolder, nameOf, snippetOf } from './mailbox.ts'

/** Outlook's own record of a message, under both providers. */
export function outlookMessage(mail: Mail, isWhole: boolean) {
  // `bcc` is not taken over, so neither form of the record shows blind copies.
  const { id, threadId, subject, from, to, cc, at, unread, folder, attachments } = mail
  return {
    id,
    conversationId: threadId,
    internetMessageId: internetId(mail),
    subject,
    from: recipient(from),
    toRecipients: to.map(recipient),
    ccRecipients: cc.map(recipient),
    receivedDateTime: at,
    sentDateTime: at,
    isRead: !unread,
    isDraft: folder === 'drafts',
    hasAttachments: attachments.length > 0,
    webLink: `https://outlook.office365.com/owa/?ItemID=${encodeURIComponent(id)}`,
    ...(isWhole
      ? {
          body: {
            contentType: mail.html ? 'html' : 'text',
            content: mail.html ?? mail.text ?? null,
          },
        }
      : { bodyPreview: snippetOf(mail) }),
  }
}

/**
 * `nameOf` gives an empty text for a bare address, which then serves as the name too.
 */
export const recipient = (person: string) => ({
  emailAddress: { name: nameOf(person) || addressOf(person), address: addressOf(person) },
})

export const outlookFolders: Record<string, MailFolder> = {
  Inbox: 'inbox',
  'Sent Items': 'sent',
  Drafts: 'drafts',
  Archive: 'archive',
  'Deleted Items': 'trash',
  'Junk Email': 'spam',
}
