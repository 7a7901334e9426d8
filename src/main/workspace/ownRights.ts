import { join } from 'node:path'
import type { OwnRights } from '../../runtime/policy/AuthorityPolicyFile.ts'
import { rightsDigest } from '../../runtime/policy/grantedRights.ts'
import { policyFile, productFolder } from '../../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { workspacePolicySchema } from '../../shared/records/actionPolicy.ts'
import { readManifest } from '../../workspace/readManifest.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'

const mostRemembered = 1000

/** The rights that the user has set in a workspace, also those of its older backups. */
export async function openOwnRights(
  settings: Pick<SettingsStore, 'read' | 'update'>,
  workspaceId: string,
): Promise<OwnRights> {
  const known = new Set(await settings.read(({ ownRights }) => ownRights))
  return {
    includes: (policy) => known.has(rightsDigest(workspaceId, policy)),
    async add(policy) {
      const digest = rightsDigest(workspaceId, policy)
      if (known.has(digest)) return
      await settings.update(({ ownRights }) => ({
        ownRights: [digest, ...(ownRights ?? [])].slice(0, mostRemembered),
      }))
      known.add(digest)
    },
  }
}

/** For an update from before: folders that the user had opened by then keep their rights. */
export async function adoptKnownRights(settings: Pick<SettingsStore, 'read' | 'update'>) {
  const { ownRights, knownWorkspacePaths } = await settings.read()
  if (ownRights) return
  const digests = await Promise.all(
    knownWorkspacePaths.map(async (path) => {
      try {
        const file = join(path, productFolder, policyFile)
        const policy = await readRecordFile(file, workspacePolicySchema)
        return policy ? [rightsDigest((await readManifest(path)).workspaceId, policy)] : []
      } catch {
        // A drive that is away has to be allowed anew.
        return []
      }
    }),
  )
  await settings.update({ ownRights: digests.flat() })
}
