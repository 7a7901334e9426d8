/*
 * Builds a command's environment from a few of the application's own variables and those given
 * with the call, which win over them.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { withSafeGit } from '../../../shared/node/withSafeGit.ts'

/** Of the application's own environment, a command learns no more than this. */
const allowed =
  `PATH HOME USER LOGNAME SHELL TMPDIR TEMP TMP LANG LC_ALL TERM SystemRoot ComSpec PATHEXT USERPROFILE APPDATA LOCALAPPDATA`.split(
    ' ',
  )
const secretLikeNamePattern =
  /token|secret|password|credential|cookie|authorization|api[_-]?key|private[_-]?key/i

export function buildCommandEnvironment(given: Record<string, string>) {
  // Names are checked, not values, and a single match, such as `GITHUB_TOKEN`, refuses the whole
  // call.
  if (Object.keys(given).some((name) => secretLikeNamePattern.test(name))) {
    const message = 'Secret-like environment values cannot be passed to local commands'
    throw new ProductError('policy-blocked', message)
  }
  // Unset variables are left out, so that none is passed on as undefined.
  const own = allowed.flatMap((name) => {
    const value = process.env[name]
    return value === undefined ? [] : [[name, value]]
  })
  return withSafeGit({ ...Object.fromEntries(own), ...given } as Record<string, string>)
}
