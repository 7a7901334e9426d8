import { createHash } from 'node:crypto'
import {
  closeSync,
  fstatSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { Script } from 'node:vm'

/**
 * Runs the main process's program in this process. What V8 has compiled for one start is kept beside
 * the program for the next ones, which then need not compile it again.
 */
export function runProgram(program) {
  const source = readLarge(program)
  const cachedData = readCompiled(program, source)
  const script = new Script(source.toString(), { filename: program, cachedData })
  process.argv[1] = program
  script.runInThisContext()
  if (cachedData && !script.cachedDataRejected) return
  // Only functions that have run are compiled, and V8 soon forgets those of the start.
  const keep = () => keepCompiled(program, source, script.createCachedData())
  setTimeout(keep, 5000).unref()
}

function readCompiled(program, source) {
  try {
    const file = readLarge(cacheFile(program))
    const compiled = file.subarray(digestLength)
    if (digest(source, compiled).equals(file.subarray(0, digestLength))) return compiled
  } catch {}
  return undefined
}

function keepCompiled(program, source, compiled) {
  // One name for all starts, so that the next one takes away what a killed one has left.
  const unfinished = `${cacheFile(program)}.new`
  try {
    writeFileSync(unfinished, Buffer.concat([digest(source, compiled), compiled]))
    renameSync(unfinished, cacheFile(program))
  } catch {
    // Whoever may not write there starts as before. A full disk needs its last free space back.
    try {
      rmSync(unfinished)
    } catch {}
  }
}

/**
 * The system gets back this buffer's memory. Once a usual one of this size is freed, the C library keeps
 * twice as much for the next ones, for as long as the application runs.
 */
function readLarge(path) {
  const file = openSync(path)
  try {
    const { size } = fstatSync(file)
    const bytes = Buffer.from(new ArrayBuffer(size, { maxByteLength: size }))
    return bytes.subarray(0, readSync(file, bytes))
  } finally {
    closeSync(file)
  }
}

const cacheFile = (program) => `${program}.compiled`
const digestLength = 32

/** V8 itself would take the code of any program of the same length, and damaged code too. */
function digest(source, compiled) {
  const { version, arch } = process
  return createHash('sha256').update(`${version} ${arch}`).update(source).update(compiled).digest()
}
