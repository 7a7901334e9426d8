import { jsonDigest } from './jsonDigest.ts'

/** The other half of a pair, from a page up to the top of the tree. */
export interface ProofStep {
  hash: string
  /** It stands on the left. */
  left: boolean
}

const nodeHash = (left: string, right: string) => jsonDigest(['source-node-1', left, right])

/** Binds the pages of a snapshot together, so that each can be proved alone. */
export class RecordTree {
  #levels: string[][]

  constructor(leaves: string[]) {
    this.#levels = [leaves]
    for (let level = leaves; level.length > 1; this.#levels.push(level)) {
      const below = level
      level = []
      for (let at = 0; at < below.length; at += 2)
        // The last one of an odd number is paired with itself.
        level.push(nodeHash(below[at]!, below[at + 1] ?? below[at]!))
    }
  }

  get hash() {
    return this.#levels.at(-1)![0] ?? jsonDigest(['source-empty-1'])
  }

  proof(page: number): ProofStep[] {
    let at = page
    return this.#levels.slice(0, -1).map((level) => {
      const step = { hash: level[at ^ 1] ?? level[at]!, left: at % 2 === 1 }
      at >>= 1
      return step
    })
  }
}

/** Whether a page belongs there in a tree of so many pages. */
export function provesPage(
  { hash, pages }: { hash: string; pages: number },
  { leaf, page, proof }: { leaf: string; page: number; proof: ProofStep[] },
) {
  if (proof.length !== Math.ceil(Math.log2(pages))) return false
  let [at, running] = [page, leaf]
  for (const { hash: other, left } of proof) {
    if (left !== (at % 2 === 1)) return false
    running = left ? nodeHash(other, running) : nodeHash(running, other)
    at >>= 1
  }
  return running === hash
}
