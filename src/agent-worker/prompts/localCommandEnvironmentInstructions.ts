/*
 * Picks one of three prompt sentences: a caution when the environment is unknown, a fixed one for
 * Windows, and otherwise one that names the platform and shell it was given.
 */
import type { LocalExecutionEnvironment } from '../../shared/records/localTools.ts'

/** For which computer the model writes its commands. */
export function localCommandEnvironmentInstructions(environment?: LocalExecutionEnvironment) {
  if (!environment) {
    return 'The local command environment is not available. Inspect tool results and do not assume a shell or operating system.'
  }
  // On Windows the environment's shell value is not used: the text names PowerShell whatever it
  // holds.
  if (environment.platform === 'windows') {
    return 'The effective local command environment is Windows with PowerShell. Generate PowerShell syntax and Windows paths, and no Unix shell commands.'
  }
  return `The effective local command environment is ${environment.platform} with ${environment.shell}. Generate commands for that shell.`
}
