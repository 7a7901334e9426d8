import { ProductError } from '../../shared/errors/ProductError.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { type MailText, mostMailLetters } from '../../shared/node/mail/MailText.ts'
import type { MailBody } from './extractMailBody.ts'

/** Converts HTML elsewhere, so that a long mail doesn't keep the user waiting. */
export type ConvertMail = (html: string) => Promise<MailText>

const longHtml = 50_000
/** Tags cost more than letters, and a short mail can be nothing else. */
const manyTags = 3000
const htmlTag = /<\/?(html|body|div|p|span|br|ul|ol|li|table|a|strong|b|h[1-6])(\s|\/?>)/i

/** The texts of mails, each converted once: the same answers are looked at several times. */
export class MailBodies {
  #texts = new Map<string, Promise<MailText>>()
  #convertLong: ConvertMail | undefined
  #work = new LongWork()

  constructor(convertLong?: ConvertMail) {
    this.#convertLong = convertLong
  }

  /** Without a format, the text itself tells whether it is HTML. */
  async normalizeMailBody({
    value,
    format,
  }: Pick<MailBody, 'value' | 'format'>): Promise<MailText> {
    if (format !== 'html' && (format === 'text' || !htmlTag.test(value))) {
      return { text: value.replace(/\r\n?/g, '\n').trim().slice(0, mostMailLetters) }
    }
    const known = this.#texts.get(value)
    if (known) return known
    const text = this.#convert(value)
    this.#texts.set(value, text)
    return text
  }

  async #convert(html: string): Promise<MailText> {
    try {
      if (this.#convertLong && isLong(html)) return await this.#convertLong(html)
    } catch (failure) {
      // One mail that can't be read must not hold up all others.
      if (isUnreadable(failure)) return { text: '' }
    }
    if (this.#work.isPauseDue) await this.#work.pause()
    // The converters are large, and a start needs none.
    const { convertMailHtml } = await import('../../shared/node/mail/convertMailHtml.ts')
    return convertMailHtml(html)
  }
}

function isLong(html: string) {
  return html.length > longHtml || html.split('<', manyTags).length === manyTags
}

function isUnreadable(failure: unknown) {
  return failure instanceof ProductError && failure.code === 'validation-failed'
}
