/*
 * Reads and saves the communication style in the front matter of the preferences document. Nothing
 * is cached: a read finds the document through the manifest, and a save compares revisions,
 * patches the document and reads it again. A caller therefore has to pass back the revision it got
 * with the settings it shows.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { preferencesFile } from '../../shared/memory/workspaceLayout.ts'
import type {
  CommunicationSnapshot,
  CommunicationStyle,
} from '../../shared/records/communication.ts'
import { readManifest } from '../../workspace/readManifest.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { readCommunicationStyle } from './readCommunicationStyle.ts'

/** How the user wants to be spoken to, kept in the preferences document of the workspace. */
export class CommunicationPreferences {
  #workspace: string
  #memory: Pick<MemoryRepository, 'readByPath' | 'patch'>

  constructor(workspace: string, memory: Pick<MemoryRepository, 'readByPath' | 'patch'>) {
    this.#workspace = workspace
    this.#memory = memory
  }

  async get(): Promise<CommunicationSnapshot> {
    const { frontmatter, revision } = await this.#document()
    return { preferences: readCommunicationStyle(frontmatter), revision }
  }

  async update(communication: CommunicationStyle, expectedRevision: string) {
    const { id, markdown, revision } = await this.#document()
    if (revision !== expectedRevision) {
      throw new ProductError(
        'conflict',
        'Preferences changed. Reload the saved settings before saving again.',
      )
    }
    // The expected revision goes along because the document may change between the read above and
    // this write. Of the text, just the first line with the old wording goes, together with its
    // line break.
    await this.#memory.patch({
      documentId: id,
      expectedRevision,
      // Older workspaces say it in words, which would now contradict the choice.
      markdown: markdown.replace(/^- Communication style:.*(\r?\n)?/m, ''),
      frontmatter: { communication },
    })
    // Read anew, so that the answer carries the revision that the next save needs.
    return this.get()
  }

  /**
   * The manifest names the folder, so it is read on each call and a changed name takes effect at
   * once.
   */
  async #document() {
    const { folders } = await readManifest(this.#workspace)
    return this.#memory.readByPath(`${folders.instructions}/${preferencesFile}`)
  }
}
