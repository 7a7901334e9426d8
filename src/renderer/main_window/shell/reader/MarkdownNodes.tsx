import { createElement, type MouseEvent, type ReactNode, use } from 'react'
import { isOpenableExternalUrl } from '../../../../shared/externalLinks.ts'
import { CodeBlockCopyButton } from './CodeBlockCopyButton.tsx'
import { InlineButton } from './InlineButton.tsx'
import { LinkActionsContext } from './LinkActions.ts'
import { readLinkAddress } from './linkAddresses.ts'
import styles from './MarkdownView.module.css'
import type { MarkdownElement, MarkdownNode } from './parseMarkdown.ts'

interface Props {
  nodes: MarkdownNode[]
  /** Whole blocks find their own direction, in which their lists and quotes stand too. */
  dir?: 'auto'
}

/** What was read, as elements of the page. Only those that are named here can come from a text. */
export function MarkdownNodes({ nodes, dir }: Props) {
  return nodes.map((node, index) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name.
    typeof node === 'string' ? node : <TextElement key={index} {...node} dir={dir} />,
  )
}

const plainTags = new Set(
  'p h1 h2 h3 h4 h5 h6 blockquote ul ol em strong s code thead tbody tr'.split(' '),
)

function TextElement({ dir, ...element }: MarkdownElement & Pick<Props, 'dir'>) {
  const { tag, children, align, start } = element
  const content = children.length > 0 && <MarkdownNodes nodes={children} />
  if (plainTags.has(tag)) return createElement(tag, { dir, start }, content)
  switch (tag) {
    case 'br':
    case 'hr':
      return createElement(tag)
    case 'th':
    case 'td':
      return createElement(tag, { style: align && { textAlign: align } }, content)
    case 'a':
      return <ReaderLink href={element.href ?? ''}>{content}</ReaderLink>
    case 'li':
      return <ListItem checked={element.checked}>{content}</ListItem>
    case 'pre':
      return <CodeBlock code={String(children[0] ?? '')} />
    case 'table':
      return (
        // A wide table scrolls by itself, so that the lines around it keep their measure.
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it must scroll by keyboard too.
        <div className={styles.table} tabIndex={0}>
          <table dir={dir}>{content}</table>
        </div>
      )
    case 'img':
      return (
        <span role="note" className={styles.image}>
          Image not loaded{content && ': '}
          {content}
        </span>
      )
    case 'sup':
      return <sup>{footnoteLink(element.label!, 'mark', 'note')}</sup>
    case 'aside':
      return (
        <aside className={styles.footnote} dir={dir}>
          {footnoteLink(element.label!, 'note', 'mark')}
          <div>{content}</div>
        </aside>
      )
    default:
      return content
  }
}

function ReaderLink({ href, children }: { href: string; children: ReactNode }) {
  const { linkBehavior, onWikilink, onLibraryItem } = use(LinkActionsContext)
  const { memory, library } = readLinkAddress(href)
  const isInert = linkBehavior === 'inert'
  const inert = (title: string) => (
    <span className={styles.inert} title={title}>
      {children}
    </span>
  )
  const action = (onPress: () => void) => (
    <InlineButton className={styles.link} onPress={onPress}>
      {children}
    </InlineButton>
  )
  if (library !== undefined)
    return isInert || !onLibraryItem
      ? inert('Document preview unavailable here')
      : action(() => onLibraryItem(library))
  if (memory !== undefined)
    return isInert || !onWikilink
      ? inert(`Staged link to ${memory}`)
      : action(() => onWikilink(memory))
  // The application opens nothing but web pages: another link would do nothing when pressed.
  if (isInert || !isOpenableExternalUrl(href)) return inert(href)
  // A stranger's mail may name a bank and lead elsewhere.
  return (
    <a href={href} title={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}

/** Leads from a footnote's mark to the footnote and back, within the same text. */
function footnoteLink(label: string, here: 'mark' | 'note', there: 'mark' | 'note') {
  const show = ({ currentTarget }: MouseEvent) => {
    const selector = `[data-footnote="${there}-${CSS.escape(label)}"]`
    const target = currentTarget.closest(`.${styles.reader}`)?.querySelector<HTMLElement>(selector)
    target?.scrollIntoView({ block: 'center', behavior: 'smooth' })
    target?.focus({ preventScroll: true })
  }
  return (
    <button
      type="button"
      className={styles.link}
      data-footnote={`${here}-${label}`}
      aria-label={here === 'mark' ? `Footnote ${label}` : `Back from footnote ${label}`}
      onClick={show}
    >
      {label}
    </button>
  )
}

function ListItem({ checked, children }: { checked?: boolean; children: ReactNode }) {
  if (checked === undefined) return <li>{children}</li>
  return (
    <li className={styles.task}>
      <input
        type="checkbox"
        disabled
        checked={checked}
        aria-label={checked ? 'Done' : 'Not done'}
      />
      {children}
    </li>
  )
}

function CodeBlock({ code }: { code: string }) {
  const copied = code.replace(/\n$/, '')
  return (
    <CodeBlockCopyButton key={copied} text={copied}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it must scroll by keyboard too. */}
      <pre tabIndex={0} dir="ltr">
        <code>{code}</code>
      </pre>
    </CodeBlockCopyButton>
  )
}
