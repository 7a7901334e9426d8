/** A mail's text, as it is kept. */
export interface MailText {
  text: string
  /** Only of mails that came as HTML. */
  markdown?: string
}

export const mostMailLetters = 60_000
