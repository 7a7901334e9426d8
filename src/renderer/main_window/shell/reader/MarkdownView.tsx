import { memo, useMemo, useState } from 'react'
import { type LinkActions, LinkActionsContext } from './LinkActions.ts'
import { MarkdownNodes } from './MarkdownNodes.tsx'
import styles from './MarkdownView.module.css'
import {
  type Definitions,
  findDefinitions,
  type MarkdownNode,
  parseMarkdown,
  readDefinitions,
} from './parseMarkdown.ts'
import { type Piece, updatePieces } from './updatePieces.ts'
import { useTurnToDraw } from './useTurnToDraw.ts'

interface Props extends LinkActions {
  markdown: string
  /** Changes what was read before it is drawn. Must stay the same from one drawing to the next. */
  transform?: (nodes: MarkdownNode[]) => MarkdownNode[]
}

/**
 * The one reader of the window for every Markdown text. It suits long texts, of which it draws
 * first what is in sight, and texts that grow at their end, of which it draws only the end anew.
 */
export function MarkdownView({
  markdown,
  transform,
  linkBehavior = 'interactive',
  onWikilink,
  onLibraryItem,
}: Props) {
  const [text, setText] = useState(() => ({ markdown, pieces: updatePieces([], markdown) }))
  if (text.markdown !== markdown) setText({ markdown, pieces: updatePieces(text.pieces, markdown) })
  const definitionLines = useMemo(() => findDefinitions(markdown), [markdown])
  const definitions = useMemo(() => readDefinitions(definitionLines), [definitionLines])
  const actions = useMemo(
    () => ({ linkBehavior, onWikilink, onLibraryItem }),
    [linkBehavior, onWikilink, onLibraryItem],
  )
  return (
    <LinkActionsContext value={actions}>
      <div className={styles.reader}>
        {text.pieces.map(({ key, ...piece }) => (
          <TextPiece key={key} {...piece} definitions={definitions} transform={transform} />
        ))}
      </div>
    </LinkActionsContext>
  )
}

interface PieceProps extends Omit<Piece, 'key'> {
  definitions: Definitions
  transform?: Props['transform']
}

const TextPiece = memo(function TextPiece({ text, isLate, ...reading }: PieceProps) {
  const [place, isDrawn] = useTurnToDraw(isLate)
  if (isDrawn) return <ReadText text={text} {...reading} />
  return <div ref={place} style={{ blockSize: `${estimateLines(text) * 1.65}em` }} />
})

function ReadText({ text, definitions, transform }: Omit<PieceProps, 'isLate'>) {
  const nodes = useMemo(() => {
    const read = parseMarkdown(text, definitions)
    return transform ? transform(read) : read
  }, [text, definitions, transform])
  return <MarkdownNodes nodes={nodes} dir="auto" />
}

const usualLineLength = 80

function estimateLines(text: string) {
  let lines = 0
  for (const line of text.split('\n'))
    lines += Math.max(1, Math.ceil(line.length / usualLineLength))
  return lines
}
