import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { makeTestFolder } from './makeTestFolder.ts'

/** The message bus of a desktop that hangs: it takes every connection, and never says a word. */
export async function startSilentBus() {
  const path = join(await makeTestFolder(), 'bus')
  const connections = new Set<Socket>()
  const server = createServer((connection) => connections.add(connection)).listen(path)
  await once(server, 'listening')
  onTestFinished(() => {
    for (const connection of connections) connection.destroy()
    server.close()
  })
  return `unix:path=${path}`
}
