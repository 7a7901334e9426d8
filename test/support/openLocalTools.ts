/*
 * Sets up the local computer tools over a new workspace, with its parent folder as the home and a
 * `data` folder beside it. A call goes through `call`, which fills in an interactive run, to
 * `tools.execute`. Permissions come from the workspace's policy file, which `allow` rewrites
 * through the same object the tools read from. Pictures are replaced by a fixed small result.
 */
import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { DeliverableRegistry } from '../../src/runtime/local/deliverables/DeliverableRegistry.ts'
import { CopyStages } from '../../src/runtime/local/files/CopyStages.ts'
import { ProtectedPlaces } from '../../src/runtime/local/files/ProtectedPlaces.ts'
import { LocalComputerTools } from '../../src/runtime/local/LocalComputerTools.ts'
import { AuthorityPolicyFile } from '../../src/runtime/policy/AuthorityPolicyFile.ts'
import type { ToolCallContext } from '../../src/runtime/RuntimePorts.ts'
import type { LocalToolName, LocalToolSettings } from '../../src/shared/records/localTools.ts'
import { WorkspaceWriteCoordinator } from '../../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { openMemory } from './openMemory.ts'

/** The tools of a new workspace, called as a conversation calls them. */
export async function openLocalTools(documents: Record<string, string> = {}) {
  const memory = await openMemory(documents)
  // A temporary folder may be reached over a symbolic link, as on macOS. Places, policy and tools
  // all get the resolved path, so that their paths agree.
  const workspace = await realpath(memory.root)
  const home = dirname(workspace)
  const data = join(home, 'data')
  const places = await ProtectedPlaces.open({ workspace, data, home })
  // Whatever it gets, it makes a small picture of it.
  const images = { resize: async () => ({ bytes: Buffer.from('small'), width: 4, height: 3 }) }
  const deliverables = new DeliverableRegistry({
    workspace,
    places,
    images,
    officeText: () => undefined,
  })
  const authority = new AuthorityPolicyFile(workspace)
  // Uses the same `turns` folder as the memory's own coordinator, so tools and memory coordinate
  // their writes in one place.
  const writes = new WorkspaceWriteCoordinator(30_000, memory.turns)
  // A new instance shares the places, writes, deliverables and policy file with the first. Its
  // copy stages are a new object over the same `moves` folder.
  const open = () =>
    new LocalComputerTools({
      workspace,
      places,
      writes,
      stages: new CopyStages(join(data, 'moves')),
      images,
      deliverables,
      readPolicy: () => authority.readPolicy(),
    })
  const tools = open()
  onTestFinished(() => tools.cancelAll())
  return {
    ...memory,
    workspace,
    home,
    data,
    tools,
    deliverables,
    writes,
    /** As after a restart of the application. */
    openAgain: open,
    async call(name: LocalToolName, input: object, context: Partial<ToolCallContext> = {}) {
      // These are defaults: `context` is spread after them, so a test can change the run id, the
      // mode or the capabilities.
      const run = { runId: 'run', mode: 'interactive', requiredCapabilities: [] } as const
      const answer = await tools.execute(name, input, { ...run, transientRoots: [], ...context })
      return { ...answer, result: answer.result as Record<string, string> }
    },
    async allow(changes: Partial<LocalToolSettings> = {}) {
      // Read anew each time, so several `allow` calls add up and settings that are not named keep
      // their values.
      const policy = await authority.readPolicy()
      await authority.updatePolicy({
        ...policy,
        localTools: { ...policy.localTools, ...changes },
      })
    },
  }
}
