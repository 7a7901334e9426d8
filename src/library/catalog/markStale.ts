/*
 * Marks, in the front matter of a memory, the evidence entries and library claims that cite one
 * exact revision of an item. The result holds new lists, and the given ones stay as they were;
 * entries that cite another item or revision pass through untouched.
 */
import { asMap } from '../../shared/asMap.ts'
import type { Frontmatter } from '../../shared/memory/memoryDocument.ts'

interface Cited {
  itemId: string
  revision: string
}

/** The fields of a memory that cites this revision, with all from there marked; null when none is. */
export function markStale({ evidence, libraryClaims }: Frontmatter, cited: Cited, staleAt: string) {
  let isCited = false
  // An evidence entry is its own citation, while a claim carries one in a field; the mark goes on
  // the claim itself.
  const mark = (entry: unknown, citation = entry) => {
    const { itemId, sourceRevisionHash } = asMap(citation) ?? {}
    if (itemId !== cited.itemId || sourceRevisionHash !== cited.revision) return entry
    isCited = true
    return { ...asMap(entry), stale: true, staleAt }
  }
  const fields = {
    evidence: listIn(evidence).map((entry) => mark(entry)),
    libraryClaims: listIn(libraryClaims).map((claim) => mark(claim, asMap(claim)?.citation)),
    evidenceStaleAt: staleAt,
  }
  // The flag is set while the lists above are mapped, so it may be read only after them.
  return isCited ? fields : null
}

function listIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
