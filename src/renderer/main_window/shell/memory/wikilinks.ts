const memoryAddress = '#tav-memory='
const libraryAddress = '#tav-library='

/**
 * A target, then perhaps a section of it, then perhaps the words to show. None of them goes past an
 * opening bracket: a text full of those must not cost a search of its rest for each.
 */
const WikilinkPattern = /\[\[([^[\]|#]+?)(?:#([^[\]|]+?))?(?:\\?\|([^[\]]+))?\]\]/g

interface RewrittenMarkdown {
  markdown: string
  /** Where each new link stands in the text, and what stood there. */
  links: { start: number; link: string; wikilink: string }[]
}

/** Turns wikilinks into Markdown links to addresses inside the window. */
export function rewriteWikilinks(text: string): RewrittenMarkdown {
  const links: RewrittenMarkdown['links'] = []
  let growth = 0
  const markdown = text.replace(WikilinkPattern, (wikilink, target, _section, label, offset) => {
    const link = `[${label ?? target}](${linkAddress(target)})`
    links.push({ start: offset + growth, link, wikilink })
    growth += link.length - wikilink.length
    return link
  })
  return { markdown, links }
}

/** What an address stands for, when it is one of those that wikilinks get. */
export function readLinkAddress(address: string) {
  if (address.startsWith(memoryAddress))
    return { memory: decode(address.slice(memoryAddress.length)) }
  if (address.startsWith(libraryAddress))
    return { library: decode(address.slice(libraryAddress.length)) }
  return {}
}

interface MarkdownNode {
  type: string
  value?: string
  position?: { start: { offset?: number }; end: { offset?: number } }
  children?: MarkdownNode[]
}

/** A Markdown extension: code shows what was written, not the links made of it. */
export function keepWikilinksInCode({ links }: RewrittenMarkdown) {
  const restore = (node: MarkdownNode) => {
    if (node.type === 'code' || node.type === 'inlineCode') restoreWikilinks(node, links)
    node.children?.forEach(restore)
  }
  return restore
}

function restoreWikilinks(node: MarkdownNode, links: RewrittenMarkdown['links']) {
  const { start, end } = node.position!
  let rest = node.value ?? ''
  let restored = ''
  for (const { start: place, link, wikilink } of links) {
    if (place < start.offset! || place >= end.offset!) continue
    const at = rest.indexOf(link)
    if (at === -1) continue
    restored += rest.slice(0, at) + wikilink
    rest = rest.slice(at + link.length)
  }
  node.value = restored + rest
}

function linkAddress(target: string) {
  const isLibrary = target.startsWith('library:')
  const prefix = isLibrary ? libraryAddress : memoryAddress
  const name = encodeURIComponent(isLibrary ? target.slice('library:'.length) : target)
  // An unpaired bracket would end the address early.
  return prefix + name.replaceAll('(', '%28').replaceAll(')', '%29')
}

function decode(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
