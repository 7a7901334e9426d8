/*
 * Turns the blocks of a user's message into plain text and short labels, and turns those labels
 * into the context records kept with the message. The labels come from marked file paths, images
 * and documents in the content. Each label then gets a repeatable id and a presentation chosen by
 * its file extension.
 */
import { extname } from 'node:path'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { ContextAttachment } from '../../shared/records/runProfiles.ts'
import { lastPathSegment } from '../lastPathSegment.ts'
import type { ContentBlock } from './contentBlocks.ts'
import { markedTexts, withoutMarkedTexts } from './markedParts.ts'
import type { SessionFormat } from './SessionFormat.ts'

const maximumLabels = 10
const maximumLabelLength = 240

/** What a user wrote and attached. The files themselves are never opened. */
export function readUserContent(blocks: readonly ContentBlock[]) {
  const text = blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n')
  // A path without a usable last segment still gets a label, so the attachment does not vanish
  // from the list.
  const files = markedTexts(text, 'file_path').map((path) =>
    cutText(lastPathSegment(path) || 'Imported file', maximumLabelLength),
  )
  // The Set drops equal file names, so two paths that both end in a.png give one label. Files
  // stand first and therefore survive the cut to ten before images and documents do.
  const labels = [
    ...new Set(files),
    ...numbered('Imported image', blocks, 'image'),
    ...numbered('Imported document', blocks, 'document'),
  ]
  return {
    // The labels show what the section lists.
    text: withoutMarkedTexts(text, 'uploaded_files'),
    labels: labels.slice(0, maximumLabels),
  }
}

function numbered(label: string, blocks: readonly ContentBlock[], type: ContentBlock['type']) {
  // Counting starts after the filter, so a text between two images does not disturb it: they
  // become "Imported image 1" and "Imported image 2".
  return blocks.filter((block) => block.type === type).map((_, index) => `${label} ${index + 1}`)
}

/** The references that a conversation's user message keeps; `ordinal` counts these messages from 1. */
export function referenceContexts(
  labels: string[],
  ordinal: number,
  conversationId: string,
  { idPrefix, detail }: SessionFormat['reference'],
): ContextAttachment[] {
  // The id depends only on the conversation, the ordinal, the position and the label, so importing
  // the same content again gives the same ids. Ordinal and position keep equal labels in different
  // messages apart.
  return labels.map((label, index) => ({
    id: `${idPrefix}${sha256Hex([conversationId, ordinal, index, label].join(':')).slice(0, 32)}`,
    kind: 'file',
    label,
    detail,
    presentation: attachmentPresentation(label),
  }))
}

const presentations: [NonNullable<ContextAttachment['presentation']>, string][] = [
  ['image', '.png .jpg .jpeg .gif .webp .tif .tiff'],
  ['pdf', '.pdf'],
  ['audio', '.mp3 .m4a .wav .aac .flac .ogg'],
  ['video', '.mp4 .mov .m4v .webm .avi'],
  ['presentation', '.ppt .pptx'],
  ['spreadsheet', '.xls .xlsx .csv .tsv'],
  ['document', '.doc .docx .rtf'],
]

function attachmentPresentation(label: string) {
  // Lower case lets "Photo.JPG" match .jpg and become an image. A label such as "README" has no
  // extension, matches no list and becomes text.
  const extension = extname(label).toLowerCase()
  const found = presentations.find(([, extensions]) => extensions.split(' ').includes(extension))
  return found ? found[0] : 'text'
}
