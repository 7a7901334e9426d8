/*
 * Cleans parsed mail from the leaves up: children first, then the paragraph around them is
 * trimmed, and paragraphs with nothing visible are filtered out. Changed elements are copies, so
 * the input stays as it was.
 */
import type { MarkdownElement, MarkdownNode } from '../../shell/reader/parseMarkdown.ts'

const blankText = /^[\s\u200b-\u200d\ufeff]*$/
const blankable = new Set(['p', 'em', 'strong'])
const isLineBreak = (node: MarkdownNode) => typeof node !== 'string' && node.tag === 'br'

export function isBlankMarkdownNode(node: MarkdownNode): boolean {
  if (typeof node === 'string') return blankText.test(node)
  // An empty p is blank, since every() holds for no children, but an hr counts as content because
  // its tag isn't in the set.
  return isLineBreak(node) || (blankable.has(node.tag) && node.children.every(isBlankMarkdownNode))
}

/** Mails are laid out with empty paragraphs and rows of line breaks, which read as holes. */
export const dropEmptyParagraphs = (nodes: MarkdownNode[]): MarkdownNode[] =>
  nodes
    .map((node) => (typeof node === 'string' || !node.children.length ? node : dropWithin(node)))
    .filter((node) => !isBlankParagraph(node))

function dropWithin(node: MarkdownElement): MarkdownElement {
  const children = dropEmptyParagraphs(node.children)
  return { ...node, children: node.tag === 'p' ? trimParagraph(children) : children }
}

const isBlankParagraph = (node: MarkdownNode) =>
  typeof node !== 'string' && node.tag === 'p' && isBlankMarkdownNode(node)

/** At most two line breaks in a row, and none at either end. */
function trimParagraph(children: MarkdownNode[]) {
  const kept = children.filter(
    (node) => typeof node === 'string' || isLineBreak(node) || !isBlankMarkdownNode(node),
  )
  const isFull = (node: MarkdownNode) => !isBlankMarkdownNode(node)
  let breaks = 0
  // With no full node both searches give -1, and slice(-1, 0) is empty. A blank string stays
  // without restarting the count, so br, br, ' ', br loses its third break.
  return kept.slice(kept.findIndex(isFull), kept.findLastIndex(isFull) + 1).filter((node) => {
    if (isFull(node)) breaks = 0
    return !isLineBreak(node) || ++breaks <= 2
  })
}
