import * as z from 'zod'
import type { Frontmatter } from '../../shared/memory/memoryDocument.ts'
import {
  type CommunicationStyle,
  communicationStyleSchema,
} from '../../shared/records/communication.ts'
import { defaultCommunicationStyle } from '../../shared/records/defaultCommunicationStyle.ts'

const { style, length, tone, challenge, custom } = communicationStyleSchema.shape
const standard = defaultCommunicationStyle

/** As written by anybody: one mistyped word must not keep the user from speaking with the AI. */
const writtenStyleSchema = z
  .object({
    style: style.catch(standard.style),
    length: length.catch(standard.length),
    tone: tone.catch(standard.tone),
    challenge: challenge.catch(standard.challenge),
    custom: custom.catch(standard.custom),
  })
  .catch({ ...standard })

/** How the front matter of the preferences document wants the user to be spoken to. */
export function readCommunicationStyle({ communication }: Frontmatter): CommunicationStyle {
  return writtenStyleSchema.parse(communication)
}
