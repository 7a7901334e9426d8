/*
 * Puts the writers of four sources behind one `write` call, so that the same conversations can go
 * through each of them in either generation. The list has eight entries, the four sources as
 * 'earlier' and then again as 'current'. Each `write` chooses a place below the home that it is
 * given, and answers that place together with the files that hold the conversations.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Generation, SampleConversation } from './makeConversations.ts'
import { chatGptFiles, writeZip } from './writeChatGptExport.ts'
import { writeClaudeCodeProjects } from './writeClaudeCodeProjects.ts'
import { writeClaudeDesktopSessions } from './writeClaudeDesktopSessions.ts'
import { writeCodexSessions } from './writeCodexSessions.ts'

interface SampleSource {
  sourceId: string
  generation: Generation
  /** Writes the conversations as the program would, below the user's home. */
  write(home: string, conversations: SampleConversation[]): Promise<WrittenSource>
}

interface WrittenSource {
  root: string
  /**
   * Only the Claude Code entry sets it, as its `.claude.json` lies in the home and thus outside
   * the root.
   */
  metadataPath: string | null
  /** The file of each conversation, or the one that holds them all. */
  paths: string[]
}

/** Every program that conversations come from, with both ways in which it has written them. */
export const sampleSources: SampleSource[] = (['earlier', 'current'] as const).flatMap(
  (generation): SampleSource[] => [
    {
      sourceId: 'codex',
      generation,
      async write(home, conversations) {
        const root = join(home, '.codex')
        // The writer appends its index directly to this folder, so the folder has to exist even
        // when there are no conversations.
        await mkdir(root, { recursive: true })
        const paths = await writeCodexSessions(root, conversations, generation)
        return { root, metadataPath: null, paths }
      },
    },
    {
      sourceId: 'claude-code',
      generation,
      async write(home, conversations) {
        const root = join(home, '.claude/projects')
        const metadataPath = join(home, '.claude.json')
        await mkdir(root, { recursive: true })
        const paths = await writeClaudeCodeProjects(root, metadataPath, conversations, generation)
        return { root, metadataPath, paths }
      },
    },
    {
      sourceId: 'claude-desktop',
      generation,
      async write(home, conversations) {
        const root = join(home, '.claude-desktop')
        // The writer makes each session's folder with all those above it, so without conversations
        // there is no root either.
        const paths = await writeClaudeDesktopSessions(root, conversations, generation)
        return { root, metadataPath: null, paths }
      },
    },
    {
      sourceId: 'chatgpt-export',
      generation,
      async write(home, conversations) {
        const root = join(home, 'chosen.zip')
        await writeZip(root, chatGptFiles(conversations, generation))
        return { root, metadataPath: null, paths: [root] }
      },
    },
  ],
)
