import type { World } from '../World.ts'
import { notFound, type SourceTool } from './SourceTool.ts'

/** A file of Google Drive, as `files.json` lists them. */
export interface DriveFile {
  id: string
  name: string
  /** "Ben Ortiz <ben@ortiz-architects.example>": it may be a colleague's. */
  owner: string
  type: string
  text: string
}

export function findFiles(world: World, query: string) {
  const words = query.toLowerCase().split(/\s+/)
  return world
    .read('files')
    .filter((file) => words.every((word) => JSON.stringify(file).toLowerCase().includes(word)))
    .map(({ text: _, ...file }) => file)
}

export function readDriveFile(world: World, id: string) {
  const file = world.read('files').find((each) => each.id === id)
  if (!file) throw notFound()
  return file
}

/** Google Drive as Claude's connector offers it. */
export const claudeDrive: Record<string, SourceTool> = {
  search_files: {
    takes: ['query'],
    call: ({ query = '' }, { world }) => ({ files: findFiles(world, query) }),
  },
  read_file_content: {
    takes: ['fileId'],
    call: ({ fileId }, { world }) => readDriveFile(world, fileId),
  },
}
