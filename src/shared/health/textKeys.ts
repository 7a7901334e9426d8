import { normalizeLinkTarget, resolveRelativeLinkTarget } from '../memory/LinkResolver.ts'

/** Titles with one key are one title to a reader. */
export function titleKey(title: string) {
  return title.trim().replace(/\s+/g, ' ').toLowerCase()
}

/** Links with one key, in documents at these paths, mean the same missing target. */
export function linkKey(link: string, path: string) {
  return resolveRelativeLinkTarget(link, path) ?? normalizeLinkTarget(link)
}
