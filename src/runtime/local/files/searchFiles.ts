import { execFile, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'
import { rgPath } from '@vscode/ripgrep'
import * as z from 'zod'
import { compareTexts } from '../../../shared/compareTexts.ts'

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

const startProgram = promisify(execFile)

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

/** Finds lines in texts, in the order of their files, until there are enough of them. */
export async function searchFiles(place: string, options: SearchOptions) {
  const { query, caseSensitive, limit, signal } = options
  // A text with a line break is in no single line.
  if (/[\r\n]/.test(query)) return { matches: [], truncated: false }
  const what = [
    caseSensitive ? '--case-sensitive' : '--ignore-case',
    '--fixed-strings',
    '--',
    query,
  ]
  const found = await findFiles(place, what, signal)
  const files = found.filter((path) => !options.isHidden(path)).sort(compareTexts)
  if (files.length === 0) return { matches: [], truncated: false }

  // Each of them holds one match at least.
  const matches = await readMatches(files.slice(0, limit), what, limit, signal)
  const truncated = matches.length >= limit || files.length > limit
  return { matches: matches.slice(0, limit), truncated }
}

/** The files that hold the text, with all of the computer's cores and so in no order. */
async function findFiles(place: string, what: string[], signal: AbortSignal) {
  const where = ['--hidden', '--no-ignore', '--iglob=!.tav', `--max-filesize=${largestFile}`]
  const how = ['--no-config', '--null', '--files-with-matches']
  const options = { signal, killSignal: 'SIGKILL', maxBuffer: Number.POSITIVE_INFINITY } as const
  const search = startProgram(rgPath, [...how, ...where, ...what, place], options)
  const { stdout } = await search.catch((failure) => {
    signal.throwIfAborted()
    // It ends so when it found nothing, or may not read some of the files.
    if (typeof failure.code === 'number') return failure as { stdout: string }
    throw failure
  })
  return stdout.split('\0').slice(0, -1)
}

async function readMatches(files: string[], what: string[], limit: number, signal: AbortSignal) {
  const how = ['--no-config', '--json', '--sort=path', `--max-count=${limit}`]
  const search = spawn(rgPath, [...how, ...what, ...files], {
    stdio: ['ignore', 'pipe', 'ignore'],
    signal,
    killSignal: 'SIGKILL',
  })
  // The signal tells the reason, too.
  search.on('error', () => {})
  const matches: SearchMatch[] = []
  let ofFile: SearchMatch[] = []
  try {
    for await (const line of createInterface({ input: search.stdout })) {
      const message = messageSchema.parse(JSON.parse(line))
      if (message.type === 'match') {
        const { path, lines, line_number } = message.data
        const preview = lines.trim().slice(0, longestPreview)
        ofFile.push({ path, line: line_number, preview })
      } else if (message.type === 'end') {
        // Only its end shows that a file was no text.
        if (message.data.binary_offset === null) matches.push(...ofFile)
        ofFile = []
        if (matches.length >= limit) break
      }
    }
    signal.throwIfAborted()
    return matches
  } finally {
    search.kill('SIGKILL')
  }
}

/** Older programs write texts without saying in which form; this one shows most of them. */
function fromLatin1(base64: string) {
  return Buffer.from(base64, 'base64').toString('latin1')
}
