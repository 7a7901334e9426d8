import { memo, useLayoutEffect, useMemo, useRef, useState } from 'react'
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
import { type Piece, partText } from './partText.ts'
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
  const [text, setText] = useState(() => partText(markdown))
  if (text.markdown !== markdown) setText(partText(markdown, text))
  const definitionLines = useMemo(() => findDefinitions(markdown), [markdown])
  const definitions = useMemo(() => readDefinitions(definitionLines), [definitionLines])
  const actions = useStableActions({ linkBehavior, onWikilink, onLibraryItem })
  return (
    <LinkActionsContext value={actions}>
      <div className={styles.reader} data-long={text.pieces.length > mostPlainPieces}>
        {text.pieces.map(({ key, text, isLate }) => (
          <TextPiece
            key={key}
            text={text}
            isLate={isLate}
            definitions={definitions}
            transform={transform}
          />
        ))}
      </div>
    </LinkActionsContext>
  )
}

/** Callers mostly give new functions each time, and every link of the text would be drawn anew. */
function useStableActions({ linkBehavior, onWikilink, onLibraryItem }: LinkActions) {
  const latest = useRef({ onWikilink, onLibraryItem })
  useLayoutEffect(() => {
    latest.current = { onWikilink, onLibraryItem }
  })
  const [hasWikilinks, hasLibrary] = [onWikilink !== undefined, onLibraryItem !== undefined]
  return useMemo<LinkActions>(
    () => ({
      linkBehavior,
      onWikilink: hasWikilinks ? (target) => latest.current.onWikilink?.(target) : undefined,
      onLibraryItem: hasLibrary ? (itemId) => latest.current.onLibraryItem?.(itemId) : undefined,
    }),
    [linkBehavior, hasWikilinks, hasLibrary],
  )
}

interface PieceProps extends Pick<Piece, 'text' | 'isLate'> {
  definitions: Definitions
  transform?: Props['transform']
}

const TextPiece = memo(function TextPiece({ text, isLate, ...reading }: PieceProps) {
  const [place, isDrawn] = useTurnToDraw(isLate)
  const height = useMemo(() => `${estimateLines(text) * 1.65}em`, [text])
  const size = isDrawn ? { containIntrinsicBlockSize: `auto ${height}` } : { blockSize: height }
  return (
    <div ref={place} className={styles.piece} style={size}>
      {isDrawn && <ReadText text={text} {...reading} />}
    </div>
  )
})

function ReadText({ text, definitions, transform }: Omit<PieceProps, 'isLate'>) {
  const nodes = useMemo(() => {
    const read = parseMarkdown(text, definitions)
    return transform ? transform(read) : read
  }, [text, definitions, transform])
  return <MarkdownNodes nodes={nodes} dir="auto" />
}

/** More would cost the browser a look at all of them for each change. */
const mostPlainPieces = 8
const usualLineLength = 80

function estimateLines(text: string) {
  let lines = 0
  for (const line of text.split('\n'))
    lines += Math.max(1, Math.ceil(line.length / usualLineLength))
  return lines
}
