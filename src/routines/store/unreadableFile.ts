import { existsSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import type { RoutineStoreClient } from './RoutineStoreClient.ts'

type Client = Pick<RoutineStoreClient, 'moveFile'>

/** What has not reached the file itself stands beside it. The file moves last, for it tells the state. */
const ends = ['-wal', '']

/**
 * Puts a store that can't be read aside and begins a new one. Until `keepAside`, the next start returns to
 * the old one: nobody has decided yet.
 */
export function setFileAside(client: Client) {
  return client.moveFile(async (path) => {
    await moveAll(path, asideOf(path))
  })
}

/** Ends what `setFileAside` has begun: the store is again the one that can't be read. */
export async function returnFile(client: Client, databasePath: string) {
  if (!existsSync(asideOf(databasePath))) return
  await client.moveFile(async (path) => {
    for (const end of ['', '-wal', '-shm']) await rm(path + end, { force: true })
    await moveAll(asideOf(path), path)
  })
}

/** The new store stays. Somebody may still find in the old one what it lacks. */
export function keepAside(databasePath: string) {
  return moveAll(asideOf(databasePath), `${databasePath}-damaged`)
}

function asideOf(path: string) {
  return `${path}-aside`
}

async function moveAll(from: string, to: string) {
  for (const end of ends) {
    if (existsSync(from + end)) await rename(from + end, to + end)
    else await rm(to + end, { force: true })
  }
}
