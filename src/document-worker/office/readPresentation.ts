import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import { readOfficeParts } from './readOfficeParts.ts'
import { readParagraphs } from './readParagraphs.ts'
import { readRelationships } from './readRelationships.ts'

const wanted =
  /^ppt\/(?:slides\/slide\d+\.xml|slides\/_rels\/slide\d+\.xml\.rels|notesSlides\/notesSlide\d+\.xml)$/

/** All slides, then the speaker's notes. */
export async function readPresentation(file: Buffer): Promise<DocumentPiece[]> {
  const parts = await readOfficeParts(file, wanted)
  const slides = [...parts.keys()].filter((name) => /^ppt\/slides\/[^/]+$/.test(name))
  const texts = slides.map(
    (name, index): DocumentPiece => ({
      lead: `\n\n## Slide ${index + 1}\n\n`,
      text: readParagraphs(parts.get(name)) || '[No readable text]',
      locator: { kind: 'slide', slide: index + 1 },
    }),
  )
  const notes = slides.flatMap((name, index): DocumentPiece[] => {
    // Notes have numbers of their own; only the slide knows which are its.
    const targets = [...readRelationships(parts, name).values()]
    const notes = targets.find((target) => /notesSlide/.test(target)) ?? ''
    const text = readParagraphs(parts.get(notes))
    // Only one slide has them. Named by thousands, they would be read for hours.
    parts.delete(notes)
    const slide = index + 1
    if (text === '') return []
    return [
      { lead: `\n\n### Notes for slide ${slide}\n\n`, text, locator: { kind: 'slide', slide } },
    ]
  })
  return [...texts, ...notes]
}
