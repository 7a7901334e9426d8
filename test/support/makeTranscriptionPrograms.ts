import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import { makeTestFolder } from './makeTestFolder.ts'

interface Recogniser {
  /** What it hears, each with its beginning and end in milliseconds. */
  heard: [string, number, number][]
  exitCode?: number
  /** Works until it is killed. */
  endless?: boolean
}

/** Keeps the sound as it is, and complains of it as of a damaged film. */
const converter = `
const { argv } = process
process.stderr.write('Error while decoding.\\n'.repeat(100_000))
require('fs').copyFileSync(argv[argv.indexOf('-i') + 1], argv.at(-1))`

/** Writes the JSON of the real one, for a file that holds anything. */
const recogniser = `
const { readFileSync, writeFileSync } = require('fs')
const { argv } = process
const valueOf = (name) => argv[argv.indexOf(name) + 1]
const { heard, exitCode = 0, endless } = JSON.parse(readFileSync(__dirname + '/order.json'))
if (endless) setInterval(() => {}, 1000)
else {
  if (exitCode === 0 && readFileSync(valueOf('-f')).length > 0) {
    const transcription = heard.map(([text, from, to]) => ({
      timestamps: { from: '00:00:00,000', to: '00:00:00,000' },
      offsets: { from, to },
      text: ' ' + text,
    }))
    writeFileSync(valueOf('-of') + '.json', JSON.stringify({ result: { language: 'en' }, transcription }))
  }
  process.exit(exitCode)
}`

/** Stand-ins for the programs that turn speech into text. */
export async function makeTranscriptionPrograms() {
  const root = await makeTestFolder()
  const { platform, arch } = process
  const folder = join(root, `${platform}-${arch}`)
  await mkdir(folder)
  const log = `require('fs').appendFileSync(__dirname + '/calls', JSON.stringify(process.argv.slice(1)) + '\\n')`
  const program = (source: string) => `#!${process.execPath}\n${log}${source}\n`
  const files = {
    ffmpeg: program(converter),
    'whisper-cli': program(recogniser),
    'ggml-base.bin': 'model',
  }
  const resources: Record<string, string> = {}
  for (const [name, content] of Object.entries(files)) {
    await writeFile(join(folder, name), content, { mode: 0o755 })
    resources[`${platform}-${arch}/${name}`] = sha256Hex(content)
  }
  await writeFile(join(root, 'manifest.json'), JSON.stringify({ version: 1, resources }))
  const order = (next: Recogniser) => writeFile(join(folder, 'order.json'), JSON.stringify(next))
  await order({ heard: [['Call the harbor.', 0, 1500]] })
  return {
    root,
    model: join(folder, 'ggml-base.bin'),
    order,
    /** The command lines of all that have run. */
    async calls(): Promise<string[][]> {
      const lines = await readFile(join(folder, 'calls'), 'utf8').catch(() => '')
      return lines
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line))
    },
  }
}
