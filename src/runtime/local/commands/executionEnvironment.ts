import { basename } from 'node:path'
import type { LocalExecutionEnvironment } from '../../../shared/records/localTools.ts'

/** What the model is told of the computer on which its commands run. */
export function inspectExecutionEnvironment(): LocalExecutionEnvironment {
  if (process.platform === 'win32') return { platform: 'windows', shell: 'powershell' }
  const platform = process.platform === 'darwin' ? 'macos' : 'linux'
  return { platform, shell: shellKind(userShell()) }
}

/** How the system's own shell is told to run a command. */
export function shellCommand(command: string): [program: string, given: string[]] {
  if (process.platform !== 'win32') return [userShell(), ['-lc', command]]
  const how = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
  return ['powershell.exe', [...how, '-Command', powerShellUtf8Command(command)]]
}

function userShell() {
  return process.env.SHELL || (process.platform === 'darwin' ? '/bin/zsh' : '/bin/sh')
}

function shellKind(path: string): LocalExecutionEnvironment['shell'] {
  const name = basename(path).toLowerCase()
  if (name.includes('zsh')) return 'zsh'
  if (name.includes('bash')) return 'bash'
  return name === 'sh' ? 'sh' : 'unknown'
}

/** Windows would pass on texts in the code page of the computer. */
function powerShellUtf8Command(command: string) {
  return [
    '$tavEncoding = New-Object System.Text.UTF8Encoding $false',
    '[Console]::InputEncoding = $tavEncoding',
    '[Console]::OutputEncoding = $tavEncoding',
    '$OutputEncoding = $tavEncoding',
    command,
  ].join('; ')
}
