import {
  type ComponentProps,
  createContext,
  type MouseEvent,
  type ReactNode,
  use,
  useMemo,
} from 'react'
import Markdown, { type Components, type ExtraProps, type Options } from 'react-markdown'
import rehypeSanitize, { defaultSchema } from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import { isOpenableExternalUrl } from '../../../../shared/externalLinks.ts'
import { CodeBlockCopyButton } from './CodeBlockCopyButton.tsx'
import styles from './MarkdownView.module.css'
import { keepWikilinksInCode, readLinkAddress, rewriteWikilinks } from './wikilinks.ts'

interface LinkActions {
  /** Inert text is staged or quoted: no link in it does anything. */
  linkBehavior?: 'interactive' | 'inert'
  /** Gets the target of a link to a memory document. */
  onWikilink?: (target: string) => void
  onLibraryItem?: (itemId: string) => void
}

interface Props extends LinkActions {
  markdown: string
  /** Further extensions of the Markdown parser. Must stay the same from one drawing to the next. */
  extensions?: NonNullable<Options['remarkPlugins']>
}

const noExtensions: NonNullable<Props['extensions']> = []

/** The one reader of the window for every Markdown text. */
export function MarkdownView({
  markdown,
  extensions = noExtensions,
  linkBehavior = 'interactive',
  onWikilink,
  onLibraryItem,
}: Props) {
  const text = useMemo(() => {
    const rewritten = rewriteWikilinks(markdown)
    return (
      <Markdown
        remarkPlugins={[remarkGfm, [keepWikilinksInCode, rewritten], ...extensions]}
        rehypePlugins={safeHtml}
        components={components}
      >
        {rewritten.markdown}
      </Markdown>
    )
  }, [markdown, extensions])
  const actions = useMemo(
    () => ({ linkBehavior, onWikilink, onLibraryItem }),
    [linkBehavior, onWikilink, onLibraryItem],
  )
  return (
    <LinkActionsContext value={actions}>
      <div className={styles.reader}>{text}</div>
    </LinkActionsContext>
  )
}

// The parser has already put its prefix before the names of footnotes; a second one would part them
// from their links.
const safeHtml: Options['rehypePlugins'] = [
  [rehypeSanitize, { ...defaultSchema, clobberPrefix: '' }],
]

const LinkActionsContext = createContext<LinkActions>({})

const components: Components = {
  a: ReaderLink,
  img: ({ alt }) => (
    <span role="note" className={styles.image}>
      Image not loaded{alt && `: ${alt}`}
    </span>
  ),
  pre: CodeBlock,
  // A wide table scrolls by itself, so that the lines around it keep their measure.
  table: ({ node: _, ...table }) => (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it must scroll by keyboard too.
    <div className={styles.table} tabIndex={0}>
      <table {...table} />
    </div>
  ),
  input: ({ node: _, ...box }) => <input {...box} aria-label={box.checked ? 'Done' : 'Not done'} />,
}

function ReaderLink({ href = '', children }: ComponentProps<'a'>) {
  const { linkBehavior, onWikilink, onLibraryItem } = use(LinkActionsContext)
  const { memory, library } = readLinkAddress(href)
  const isInert = linkBehavior === 'inert'
  const inert = (title: string) => (
    <span className={styles.inert} title={title}>
      {children}
    </span>
  )
  const action = (onClick: () => void) => (
    <button type="button" className={styles.link} onClick={onClick}>
      {children}
    </button>
  )
  if (library !== undefined)
    return isInert || !onLibraryItem
      ? inert('Document preview unavailable here')
      : action(() => onLibraryItem(library))
  if (memory !== undefined)
    return isInert || !onWikilink
      ? inert(`Staged link to ${memory}`)
      : action(() => onWikilink(memory))
  if (!isInert && href.startsWith('#')) return <PlaceLink place={href}>{children}</PlaceLink>
  // The application opens nothing but web pages: another link would do nothing when pressed.
  if (isInert || !isOpenableExternalUrl(href)) return inert(href)
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}

/** Leads to a footnote and back, within the same text. */
function PlaceLink({ place, children }: { place: string; children: ReactNode }) {
  const show = (event: MouseEvent<HTMLAnchorElement>) => {
    // The window's own path must not change.
    event.preventDefault()
    const reader = event.currentTarget.closest(`.${styles.reader}`)
    const target = reader?.querySelector(`[id="${CSS.escape(decodeURI(place.slice(1)))}"]`)
    target?.scrollIntoView({ block: 'center', behavior: 'smooth' })
  }
  return (
    <a href={place} onClick={show}>
      {children}
    </a>
  )
}

function CodeBlock({ node, children }: ComponentProps<'pre'> & ExtraProps) {
  const code = node?.children[0]
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it must scroll by keyboard too.
  const block = <pre tabIndex={0}>{children}</pre>
  if (code?.type !== 'element' || code.tagName !== 'code') return block
  const text = code.children.map((child) => ('value' in child ? child.value : '')).join('')
  const copied = text.replace(/\n$/, '')
  return (
    <CodeBlockCopyButton key={copied} text={copied}>
      {block}
    </CodeBlockCopyButton>
  )
}
