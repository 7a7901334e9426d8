/** The names and places of what a workspace folder holds. */

/** The system's own files, hidden from the user. */
export const productFolder = '.tav'
/** Every Markdown file below this folder is a memory document. */
export const memoryRoot = 'vault'
/** The user's source documents. */
export const libraryRoot = 'Library'
/** Generated notes about library documents, directly inside the memory root. */
export const sourceMemoryFolder = 'Sources'

export const manifestFile = 'manifest.json'
export const policyFile = 'policy.json'

/** Read by the AI runtime. The block between the markers is the system's, the rest the user's. */
export const runtimeInstructionsFile = 'CLAUDE.md'
export const managedBlockStart = '<!-- TAV:MANAGED:START -->'
export const managedBlockEnd = '<!-- TAV:MANAGED:END -->'

/** Directly inside the memory root. */
export const nowFile = 'Now.md'

/** The documents of the Instructions folder. */
export const protocolFile = 'protocol.md'
export const identityFile = 'identity.md'
export const profileFile = 'profile.md'
export const preferencesFile = 'preferences.md'
export const customInstructionsFile = 'custom.md'

/** The version of the protocol that this release writes. */
export const protocolVersion = '2.0.0'

/** The memory folders of a new workspace. Afterwards the manifest says where they are. */
export const defaultFolderNames = {
  instructions: 'Instructions',
  people: 'People',
  projects: 'Projects',
  meetings: 'Meetings',
  journal: 'Journal',
  notes: 'Notes',
}
