/*
 * Asks the operating system for the display name of the signed-in user and reduces the answer to a
 * name or null. The platform picks a command from a table, a child process runs it, and its raw
 * output passes through the sanitizer. A platform without a command, such as linux, gives null
 * before any process starts.
 */
import { execFile } from 'node:child_process'
import { userInfo } from 'node:os'
import { promisify } from 'node:util'

const runProgram = promisify(execFile)

/** The full name of the computer's user, when the system knows one that a person would use. */
export async function readUserFullName(platform = process.platform) {
  const command = commands[platform]
  if (!command) return null
  try {
    const { username } = userInfo()
    const [program, ...args] = command(username)
    const { stdout } = await runProgram(program, args, {
      encoding: 'utf8',
      timeout: 2000,
      maxBuffer: 4096,
      windowsHide: true,
    })
    return sanitizeUserFullName(stdout, username)
  } catch {
    // A missing program, a failing exit, two seconds without an end and too much output all count
    // as no name.
    return null
  }
}

const accountNames = new Set([
  'admin',
  'administrator',
  'default',
  'defaultuser0',
  'guest',
  'owner',
  'root',
  'system',
  'test',
  'unknown',
  'user',
])

/** Null for what names an account instead of a person. */
export function sanitizeUserFullName(text: string, loginName: string) {
  // Normalizing comes first, so that the checks below see plain letters: full-width "Ａｄａ", a
  // zero-width space and " King" become "Ada King".
  const name = text
    .normalize('NFKC')
    .replace(/[\p{Cc}\p{Cf}\s]+/gu, ' ')
    .trim()
  const isAccount =
    accountNames.has(name.toLowerCase()) ||
    /[@\\/]/.test(name) ||
    // Some people sign in with their full name.
    (!name.includes(' ') && name.toLowerCase() === loginName.normalize('NFKC').toLowerCase())
  return name === '' || name.length > 200 || isAccount ? null : name
}

type Command = (loginName: string) => [program: string, ...args: string[]]

const commands: Partial<Record<NodeJS.Platform, Command>> = {
  darwin: () => ['/usr/bin/id', '-F'],
  // The local account is asked only when the directory gave no name. The output is set to UTF-8
  // because that is how it is decoded here.
  win32: (loginName) => [
    'powershell.exe',
    '-NoLogo',
    '-NoProfile',
    '-NonInteractive',
    '-Command',
    `[Console]::OutputEncoding = [Text.Encoding]::UTF8
    $name = ''
    try {
      Add-Type -AssemblyName System.DirectoryServices.AccountManagement
      $name = [DirectoryServices.AccountManagement.UserPrincipal]::Current.DisplayName
    } catch {}
    if (!$name) { $name = (Get-LocalUser -Name '${loginName.replaceAll("'", "''")}').FullName }
    [Console]::Out.Write($name)`,
  ],
}
