/**
 * Reads a shared conversation as its page shows it. This function's source text runs beside the page,
 * so it must use nothing outside itself.
 */
export function readSharedPage() {
  // The limits for messages and labels equal those of the schema in loadSharedConversationPage.ts
  // and are repeated because nothing can be imported here. If they were higher, a long page would
  // fail that schema as a whole instead of arriving as partial.
  const maximumMessages = 10_000
  const maximumCharacters = 25_000_000
  const maximumLabels = 10

  // biome-ignore lint/performance/useDomNodeTextContent: line breaks and hidden parts are a matter of layout.
  const visibleText = (element: HTMLElement) => element.innerText
  // Non-breaking spaces become plain ones first, so that the next step also removes them at the
  // end of a line.
  const normalize = (text: string) =>
    text
      .replace(/\u00a0/g, ' ')
      .replace(/[ \t]+\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim()

  // Turns a node into Markdown by going down through its children: `<p>Hi <b>you</b></p>` becomes
  // `Hi **you**` and a blank line. Blocks bring their own line breaks, and normalize later shrinks
  // the surplus.
  const render = (node: Node): string => {
    if (node instanceof Text) return node.data
    // A comment has no children and so adds nothing.
    if (!(node instanceof HTMLElement)) return renderAll(node)
    const isHidden = node.hidden || node.ariaHidden === 'true' || node.classList.contains('sr-only')
    if (isHidden) return ''
    const name = node.localName
    const content = () => renderAll(node).trim()
    if (/^h[1-6]$/.test(name)) return `${'#'.repeat(Number(name[1]))} ${content()}\n\n`
    switch (name) {
      case 'br':
        return '\n'
      case 'p':
        return `${content()}\n\n`
      case 'b':
      case 'strong':
        return `**${content()}**`
      case 'i':
      case 'em':
        return `_${content()}_`
      case 'code':
        return `\`${(node.textContent ?? '').replace(/`/g, '\\`')}\``
      case 'pre':
        return `\n\`\`\`\n${visibleText(node).trim()}\n\`\`\`\n\n`
      case 'blockquote':
        return `${content().replace(/^/gm, '> ')}\n\n`
      case 'li':
        return content()
      case 'ul':
      case 'ol': {
        // Only direct items are numbered here; a nested list is rendered by the item that holds
        // it.
        const items = [...node.children].filter(({ localName }) => localName === 'li')
        const lines = items.map((item, index) => {
          const mark = name === 'ol' ? `${index + 1}.` : '-'
          return `${mark} ${render(item)}`
        })
        return `${lines.join('\n')}\n\n`
      }
      case 'a': {
        const label = content() || node.ariaLabel || ''
        const address = node.getAttribute('href') ?? ''
        // A link with a relative address or another scheme keeps its label only.
        return label && /^(https?|mailto):/i.test(address) ? `[${label}](${address})` : label
      }
      case 'hr':
        return '\n---\n\n'
      case 'img': {
        const description = node.getAttribute('alt')
        return description ? `[Image: ${description}]` : '[Image]'
      }
      case 'table':
        return `${normalize(visibleText(node))}\n\n`
      default:
        return renderAll(node)
    }
  }
  const renderAll = (node: Node) => [...node.childNodes].map(render).join('')

  const labelsIn = (row: Element) =>
    [...row.querySelectorAll<HTMLElement>('[data-testid*="attachment"], a[download], img[alt]')]
      .map((element) => {
        // The first name that is not empty wins, so a bare `download` attribute falls through to
        // the element's text.
        const names = ['aria-label', 'alt', 'download'].map((name) => element.getAttribute(name))
        return normalize(names.find(Boolean) || element.textContent || 'Attachment').slice(0, 240)
      })
      .filter(Boolean)
      .slice(0, maximumLabels)

  const timeIn = (row: Element) => {
    // Without a time element the empty string makes an invalid date, which becomes null.
    const time = new Date(row.querySelector('time[datetime]')?.getAttribute('datetime') ?? '')
    return Number.isNaN(time.getTime()) ? null : time.toISOString()
  }

  const loadedAt = new Date().toISOString()
  const terminal =
    /(conversation|snapshot)( is)? (unavailable|not found)|no longer shared|(doesn|don)['’]t (exist|have permission)/i.test(
      visibleText(document.body),
    )
  const headings = [...document.querySelectorAll('h2[data-find-omitted]')]
  const messages = []
  let partial = headings.length > maximumMessages
  let ignoredRecordCount = 0
  let malformedRecordCount = 0
  let characters = 0
  for (const heading of headings.slice(0, maximumMessages)) {
    const title = normalize(heading.textContent ?? '')
    const isUser = title.startsWith('You said:')
    // A heading of neither speaker is only counted. It does not make the reading partial, unlike a
    // message without text below.
    if (!isUser && !title.startsWith('Claude responded:')) {
      ignoredRecordCount++
      continue
    }
    const row = heading.closest('body .group\\/message-row') ?? heading.parentElement!
    const content = isUser
      ? row.querySelector<HTMLElement>('[data-testid="user-message"]')
      : heading.parentElement?.querySelector('.standard-markdown')
    // The user's words are taken as they are shown, while an answer is turned back into Markdown.
    const text = !content ? '' : isUser ? visibleText(content as HTMLElement) : render(content)
    const said = normalize(text)
    if (!said) {
      malformedRecordCount++
      partial = true
      continue
    }
    characters += said.length
    // The message that crosses the limit is left out whole, and so is everything after it.
    if (characters > maximumCharacters) {
      partial = true
      break
    }
    messages.push({
      role: isUser ? 'user' : 'assistant',
      occurredAt: timeIn(row),
      text: said,
      attachmentLabels: labelsIn(row),
    })
  }
  // While the page is still loading this is the usual answer; `terminal` tells whether waiting
  // longer makes sense.
  if (messages.length === 0) return { terminal }
  return { loadedAt, partial, ignoredRecordCount, malformedRecordCount, messages }
}
