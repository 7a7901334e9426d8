import { WorkspaceSaveError } from '../../src/shared/errors/storageErrors.ts'
import { writeFileAtomically } from '../../src/shared/node/storage/writeFileAtomically.ts'

// A child process for the tests of atomic writes: saves texts of 20,000 equal lines to the files,
// as often as asked, and reports each round, or the failure that ended it.
const [line, rounds, ...files] = process.argv.slice(2)

try {
  for (let round = 0; round < Number(rounds); round++) {
    const text = `${line} ${round}\n`.repeat(20_000)
    await Promise.all(files.map((file) => writeFileAtomically(file, text)))
    process.send?.('saved')
  }
} catch (failure) {
  if (!(failure instanceof WorkspaceSaveError)) throw failure
  process.send?.({ reason: failure.reason, code: failure.code, message: failure.message })
}
process.disconnect?.()
