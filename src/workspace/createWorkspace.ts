import { randomUUID } from 'node:crypto'
import { mkdir, readdir, realpath, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import { pathExists } from '../shared/node/storage/pathExists.ts'
import {
  type OnboardingIdentity,
  onboardingIdentitySchema,
} from '../shared/records/setupJourney.ts'
import { readManifest } from './readManifest.ts'
import { unusableFolderError } from './unusableFolderError.ts'
import { populateTemplate, validateTemplate } from './workspaceTemplate.ts'

/** Creates a workspace in a new or empty folder. It appears there complete or not at all. */
export async function createWorkspace(path: string, identity: OnboardingIdentity) {
  const validIdentity = onboardingIdentitySchema.parse(identity)
  const chosen = resolve(path)
  const exists = await pathExists(chosen)
  // Through a link, so that the workspace takes the place of the folder and not of the link.
  const target = exists ? await realpath(chosen) : chosen
  if (exists && (await readdir(target)).length > 0) {
    const message =
      'The selected folder is not empty. Choose a new folder, then import this content into Library.'
    throw new ProductError('validation-failed', message)
  }

  const staging = join(dirname(target), `.${basename(target)}.creating-${randomUUID()}`)
  try {
    await mkdir(dirname(target), { recursive: true })
    // Alone, since in a place that takes no folders, such as /proc, a recursive call never ends.
    await mkdir(staging)
    await populateTemplate(staging, validIdentity, chosen)
    await validateTemplate(staging)
    // Refuses a folder that somebody filled in the meantime.
    if (exists) await rmdir(target)
    await rename(staging, target)
  } catch (error) {
    await rm(staging, { recursive: true, force: true }).catch(() => {})
    if (error instanceof ProductError || !systemErrorCode(error)) throw error
    throw unusableFolderError(error)
  }
  return readManifest(target)
}
