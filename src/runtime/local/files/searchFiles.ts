import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { rgPath } from '@vscode/ripgrep'
import * as z from 'zod'
import { ProductError } from '../../../shared/errors/ProductError.ts'

interface SearchOptions {
  query: string
  caseSensitive: boolean
  limit: number
  /** What nobody is to see, nor what lies in it. */
  isHidden(path: string): boolean
  signal: AbortSignal
}

interface SearchMatch {
  path: string
  line: number
  preview: string
}

const largestFile = 8_000_000
const longestPreview = 500

const textSchema = z
  .union([z.object({ text: z.string() }), z.object({ bytes: z.base64() })])
  .transform((given) => ('text' in given ? given.text : fromLatin1(given.bytes)))
const messageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('begin') }),
  z.object({
    type: z.literal('match'),
    data: z.object({ path: textSchema, lines: textSchema, line_number: z.int() }),
  }),
  z.object({ type: z.literal('end'), data: z.object({ binary_offset: z.int().nullable() }) }),
  z.object({ type: z.literal('summary') }),
])

/** Finds lines in texts, one file after the other, until there are enough of them. */
export async function searchFiles(place: string, options: SearchOptions) {
  const { query, caseSensitive, limit, isHidden, signal } = options
  const matches: SearchMatch[] = []
  // A text with a line break is in no single line.
  if (/[\r\n]/.test(query)) return { matches, truncated: false }

  const how = [
    '--no-config',
    '--json',
    '--sort=path',
    `--max-filesize=${largestFile}`,
    `--max-count=${limit}`,
  ]
  const where = ['--hidden', '--no-ignore', '--iglob=!.tav']
  const what = ['--fixed-strings', caseSensitive ? '--case-sensitive' : '--ignore-case']
  const search = spawn(rgPath, [...how, ...where, ...what, '--', query, place], {
    stdio: ['ignore', 'pipe', 'ignore'],
    signal,
    killSignal: 'SIGKILL',
  })
  // A program that can't start, or was stopped, leaves no summary either.
  const ended = once(search, 'close').catch(() => {})
  let ofFile: SearchMatch[] = []
  let isComplete = false
  try {
    for await (const line of createInterface({ input: search.stdout })) {
      const message = messageSchema.parse(JSON.parse(line))
      if (message.type === 'match') {
        const { path, lines, line_number } = message.data
        const preview = lines.trim().slice(0, longestPreview)
        if (ofFile.length < limit && !isHidden(path)) {
          ofFile.push({ path, line: line_number, preview })
        }
      } else if (message.type === 'end') {
        // Only its end shows that a file was no text.
        if (message.data.binary_offset === null) matches.push(...ofFile)
        ofFile = []
        if (matches.length >= limit) return { matches: matches.slice(0, limit), truncated: true }
      } else if (message.type === 'summary') isComplete = true
    }
    await ended
    signal.throwIfAborted()
    if (isComplete) return { matches, truncated: false }
    throw new ProductError('internal', 'The files could not be searched')
  } finally {
    search.kill('SIGKILL')
  }
}

/** Older programs write texts without saying in which form; this one shows most of them. */
function fromLatin1(base64: string) {
  return Buffer.from(base64, 'base64').toString('latin1')
}
