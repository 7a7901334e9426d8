/*
 * Picks the adapter class for a source id and hands it the location it reads from. Callers see
 * only the common adapter interface, so a new source needs its own case here.
 */
import type { ImportSourceAdapter } from '../shared/conversations/ImportSourceAdapter.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { BundleSource } from './BundleSource.ts'
import { ChatGptExportSource } from './chatgpt/ChatGptExportSource.ts'
import { ClaudeCodeSource } from './claude/ClaudeCodeSource.ts'
import { ClaudeDesktopSource } from './claude/ClaudeDesktopSource.ts'
import { CodexSessionSource } from './codex/CodexSessionSource.ts'

interface SourceLocation {
  sourceId: string
  root: string | null
  metadataPath: string | null
}

export function createImportSource({
  sourceId,
  root,
  metadataPath,
}: SourceLocation): ImportSourceAdapter {
  // Only claude-code gets the metadata path; the other sources ignore it.
  switch (sourceId) {
    case 'tav-export':
      return new BundleSource(root)
    case 'codex':
      return new CodexSessionSource(root)
    case 'chatgpt-export':
      return new ChatGptExportSource(root)
    case 'claude-desktop':
      return new ClaudeDesktopSource(root)
    case 'claude-code':
      return new ClaudeCodeSource(root, metadataPath)
    // The id is a plain string, so the compiler can't rule out unknown ones; they are refused
    // here.
    default:
      throw new ProductError(
        'unsupported',
        'Conversation import worker does not support this source',
      )
  }
}
