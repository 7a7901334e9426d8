import { join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { manifestFile, productFolder } from '../shared/memory/workspaceLayout.ts'
import { workspaceManifestSchema } from '../shared/records/workspaceManifest.ts'
import { readTextFile } from './readTextFile.ts'

export async function readManifest(workspace: string) {
  const text = await readTextFile(join(workspace, productFolder, manifestFile))
  const manifest = workspaceManifestSchema.safeParse(JSON.parse(text))
  if (manifest.success) return manifest.data
  const message =
    'This workspace uses an unsupported layout. Create a new Tavrin workspace, then import this folder into Library.'
  throw new ProductError('validation-failed', message, { issues: manifest.error.issues })
}
