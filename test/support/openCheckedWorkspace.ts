/*
 * Starts the application's services over a home folder, creates a workspace by request and puts
 * documents into its vault. Files are written straight to disk, past the services, and findings
 * are then read back with `health.query`. The returned helpers share the workspace path, and
 * `find` builds on `open`, so each call asks the services anew.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect } from 'vitest'
import { identity, makeHome } from './makeHome.ts'
import type { ChosenAgents } from './prepareStart.ts'
import { startWorkspaceShell } from './startWorkspaceShell.ts'

/** A workspace with these documents, checked by the running services. */
export async function openCheckedWorkspace(
  documents: Record<string, string>,
  { home: given, agents }: { home?: string; agents?: ChosenAgents } = {},
) {
  const home = given ?? (await makeHome())
  const path = join(home, 'Harbor')
  const application = await startWorkspaceShell(home, agents)
  const { request } = application
  await request('workspace.create', { path, personalization: identity })
  const file = (name: string) => join(path, 'vault', name)
  const write = async (name: string, text: string) => {
    await mkdir(dirname(file(name)), { recursive: true })
    await writeFile(file(name), text)
  }
  for (const [name, text] of Object.entries(documents)) await write(name, text)
  // Must follow the writes, since what is derived from the documents can only cover those already
  // on disk. A later `write` does not rebuild by itself.
  await application.services.memory.rebuildDerivedState()
  const open = async () => {
    const { items } = await request('health.query', { states: ['open'], limit: 100 })
    return items
  }
  return {
    ...application,
    path,
    write,
    read: (name: string) => readFile(file(name), 'utf8'),
    open,
    async find(ruleId: string) {
      // With several findings of one rule the first is taken. The rule id is the message when none
      // is open.
      const finding = (await open()).find((finding) => finding.ruleId === ruleId)
      expect(finding, ruleId).toBeDefined()
      return finding!
    },
    /** Every file that is the user's, by its path. */
    async files() {
      const names = await readdir(file(''), { recursive: true, withFileTypes: true })
      const paths = names
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name))
      // This file lies beside the vault, so the recursive listing does not reach it. It must
      // exist, or reading rejects.
      paths.push(join(path, 'CLAUDE.md'))
      const texts = await Promise.all(
        paths.sort().map(async (name) => [name, await readFile(name, 'utf8')]),
      )
      return Object.fromEntries(texts) as Record<string, string>
    },
  }
}
