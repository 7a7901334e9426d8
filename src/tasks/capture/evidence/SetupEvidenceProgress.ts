import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { systemErrorCode } from '../../../shared/errors/storageErrors.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { readRecordFile } from '../../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'
import {
  type SourceRevision,
  sourceRevisionSchema,
} from '../../../shared/node/supervision/capturePublication.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'

const itemsOfPass = 16
const charactersOfPass = 1_000_000

const fileSchema = z.object({
  schemaVersion: z.literal(1),
  /** By source, what of it was captured. */
  revisions: z.record(z.string(), z.array(z.string())),
})

/** Remembers what of the set-up's evidence was captured, so that each version of it is read once. */
export class SetupEvidenceProgress {
  #file: string

  constructor(workspace: string) {
    this.#file = join(workspace, productFolder, 'obligations', 'setup-evidence.json')
  }

  /** Another one after each change, without reading the file. */
  async revision() {
    try {
      const { dev, ino, size, mtimeNs, ctimeNs } = await stat(this.#file, { bigint: true })
      return [dev, ino, size, mtimeNs, ctimeNs].join(':')
    } catch (failure) {
      if (systemErrorCode(failure) === 'ENOENT') return 'missing'
      throw failure
    }
  }

  /** As much of what is new as one pass takes; the first item, however long it is. */
  async pending(items: readonly CaptureEvidence[]) {
    const { revisions } = await this.read()
    const latest = new Map(items.map((item) => [evidenceSource(item), item]))
    const wanted: CaptureEvidence[] = []
    let characters = 0
    for (const [source, item] of latest) {
      if (revisions[source]?.includes(sha256Hex(item.content))) continue
      characters += item.content.length
      if (wanted.length > 0 && (wanted.length === itemsOfPass || characters > charactersOfPass))
        break
      wanted.push(item)
    }
    return wanted
  }

  sourceRevisions(items: readonly CaptureEvidence[]): SourceRevision[] {
    return items.map((item) => ({
      source: evidenceSource(item),
      revision: sha256Hex(item.content),
    }))
  }

  /** They are captured. */
  async acknowledge(pairs: readonly SourceRevision[]) {
    if (pairs.length === 0) return
    const { revisions } = await this.read()
    for (const { source, revision } of sourceRevisionSchema.array().parse(pairs))
      revisions[source] = [...new Set([...(revisions[source] ?? []), revision])]
    await writeJsonAtomically(this.#file, { schemaVersion: 1, revisions })
  }

  async read(): Promise<z.infer<typeof fileSchema>> {
    return (await readRecordFile(this.#file, fileSchema)) ?? { schemaVersion: 1, revisions: {} }
  }
}

/** The same for all versions of one item. */
export function evidenceSource({ evidence }: Pick<CaptureEvidence, 'evidence'>) {
  const { kind, providerItemId, documentId, sourceId } = evidence
  return jsonDigest([kind, providerItemId, documentId, sourceId])
}
