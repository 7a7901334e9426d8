/*
 * Reads the manifest of a workspace and refuses it in one of three ways: as bytes that are not
 * UTF-8, as broken JSON or as a shape that the schema does not accept. The error for a missing
 * file goes to the caller unchanged.
 */
import { join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { manifestFile, productFolder } from '../shared/memory/workspaceLayout.ts'
import { workspaceManifestSchema } from '../shared/records/workspaceManifest.ts'
import { readTextFile } from './readTextFile.ts'

export async function readManifest(workspace: string) {
  const text = await readTextFile(join(workspace, productFolder, manifestFile))
  // Broken JSON throws inside `parseJson`, so a failure here means well-formed JSON of another
  // shape.
  const manifest = workspaceManifestSchema.safeParse(parseJson(text))
  if (manifest.success) return manifest.data
  const message =
    'This workspace uses an unsupported layout. Create a new Tavrin workspace, then import this folder into Library.'
  throw new ProductError('validation-failed', message, { issues: manifest.error.issues })
}

function parseJson(text: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    const message = `The workspace’s file ${productFolder}/${manifestFile} is damaged. Restore the workspace from a backup.`
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}
