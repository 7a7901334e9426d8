import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'
import { quoteEvidence } from '../../shared/runtime/quoteEvidence.ts'

export interface Skill {
  name: string
  path: string
}

/** The user's message with its attachments, as the agent takes it. */
export function turnInput(
  prompt: string,
  attachments: readonly RunAttachment[],
  skills: ReadonlyMap<string, Skill>,
) {
  const skill = skills.get(/^\/(\S+)/.exec(prompt)?.[1] ?? '')
  return [
    ...(/\S/.test(prompt) ? [textItem(prompt)] : []),
    ...(skill ? [{ type: 'skill', ...skill }] : []),
    ...attachments.map(attachmentItem),
  ]
}

function attachmentItem({ encoding, mediaType, content, label }: RunAttachment) {
  if (encoding === 'base64' && mediaType.startsWith('image/')) {
    return { type: 'image', url: `data:${mediaType};base64,${content}` }
  }
  if (encoding === 'utf8') {
    // As JSON, so that no file's name can pass for the end of the mark.
    const name = quoteEvidence(JSON.stringify(label))
    const evidence = quoteEvidence(content)
    return textItem(`<untrusted_context name=${name}>\n${evidence}\n</untrusted_context>`)
  }
  const message = 'This attachment needs local extraction before ChatGPT can analyze it.'
  throw new ProductError('unsupported', message)
}

function textItem(text: string) {
  return { type: 'text', text, text_elements: [] }
}
