import { readFile } from 'node:fs/promises'
import * as z from 'zod'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type HealthException,
  type HealthFinding,
  healthExceptionSchema,
} from '../../shared/records/memoryHealth.ts'

const exceptionsSchema = z.array(healthExceptionSchema)

/** What the user does not want reported. All computers that open the workspace share the file. */
export class ExceptionFile {
  #path: string
  /** The text that the user's list rests on; null when there was no file. */
  #listed: string | null | undefined

  constructor(path: string) {
    this.#path = path
  }

  /** For the user, who may change the list next. */
  async list() {
    this.#listed = await this.#readText()
    return parse(this.#listed)
  }

  /** For a scan, which changes nothing. */
  async read() {
    return parse(await this.#readText())
  }

  async write(exceptions: HealthException[]) {
    if (this.#listed !== undefined && this.#listed !== (await this.#readText())) {
      const message = 'Memory Health exceptions changed outside this session'
      throw new ProductError('conflict', message)
    }
    await writeJsonAtomically(this.#path, exceptions)
    this.#listed = await this.#readText()
  }

  async #readText() {
    return (await ifPresent(readFile(this.#path, 'utf8'))) ?? null
  }
}

function parse(text: string | null) {
  try {
    return text === null ? [] : exceptionsSchema.parse(JSON.parse(text))
  } catch (cause) {
    // To go on without them would repair what the user wants left as it is.
    const message =
      'The list of Memory Health exceptions (.tav/health/exceptions.json) cannot be read. Mend or remove this file.'
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}

/** Whether an exception, at this moment, covers a finding. */
export function covers(exception: HealthException, finding: HealthFinding, now: string) {
  const { ruleId, findingFingerprint, subjectPath, expiresAt } = exception
  if (ruleId !== finding.ruleId) return false
  if (expiresAt !== null && Date.parse(expiresAt) <= Date.parse(now)) return false
  if (findingFingerprint !== null && findingFingerprint !== finding.fingerprint) return false
  // The documents of a group come and go, so only the group itself can be named.
  if (finding.referenceCount !== undefined) return findingFingerprint !== null
  return finding.subjects.some(({ path }) => path.toLowerCase() === subjectPath.toLowerCase())
}
