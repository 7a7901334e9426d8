import { posix } from 'node:path'
import { fileNameOf } from '../../shared/library/libraryFileTypes.ts'
import { maskMarkdownCode } from '../../shared/memory/maskMarkdownCode.ts'

/** Gives the id of the item that a link leads to; `place` tells the path that it means in a folder. */
type FindItem = (place: (folder: string) => string) => string | null

// No text between brackets may hold another bracket: a text full of them would take for ever.
const links =
  /(!?)(?:\[\[([^[\]|#\n]+)(?:#[^[\]|\n]*)?(?:\|([^[\]\n]*))?\]\]|\[([^[\]\n]*)\]\(([^()\s]+)(?:[ \t]+"[^"\n]*")?\))/g

/** Lets links to files that came along lead to the documents of the library. Code stays as it is. */
export function rewriteLibraryLinks(markdown: string, findItem: FindItem) {
  if (!markdown.includes('](') && !markdown.includes('[[')) return markdown
  const outsideCode = maskMarkdownCode(markdown).join('').split('\n')
  return markdown
    .split('\n')
    .map((line, index) =>
      line.replace(links, (whole, embed, wikiTarget, wikiLabel, text, target = wikiTarget) => {
        if (!outsideCode[index]?.includes(whole)) return whole
        const path = linkedPath(target)
        const itemId = path && findItem((folder) => posix.normalize(posix.join(folder, path)))
        if (!itemId) return whole
        const label = (wikiLabel ?? text)?.trim() || fileNameOf(path)
        return `${embed}[[library:${itemId}|${label}]]`
      }),
    )
    .join('\n')
}

/** Nothing for what lies outside the folder, as on the web. */
function linkedPath(target: string) {
  const [path = ''] = target.trim().split(/[?#]/)
  const decoded = decode(path)
  return /^(?:[a-z][a-z\d+.-]*:|[\\/])/i.test(decoded) ? null : decoded
}

function decode(path: string) {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
