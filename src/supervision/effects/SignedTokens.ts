import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type * as z from 'zod'
import { parseJson } from '../../shared/parseJson.ts'

/** Texts that say something to nobody but their maker, and that nobody else can make. */
export class SignedTokens {
  #key = randomBytes(32)

  write(payload: object) {
    const text = Buffer.from(JSON.stringify(payload)).toString('base64url')
    return `${text}.${this.#sign(text).toString('hex')}`
  }

  /** Nothing for a text of anybody else. */
  read<Schema extends z.ZodType>(token: string, schema: Schema): z.output<Schema> | undefined {
    const [, text = '', signature = ''] = /^([\w-]+)\.([0-9a-f]{64})$/.exec(token) ?? []
    if (!text || !timingSafeEqual(Buffer.from(signature, 'hex'), this.#sign(text))) return undefined
    return schema.safeParse(parseJson(Buffer.from(text, 'base64url').toString())).data
  }

  #sign(text: string) {
    return createHmac('sha256', this.#key).update(text).digest()
  }
}
