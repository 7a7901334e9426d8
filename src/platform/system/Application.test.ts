/*
 * Drives an Application whose window, stop and kill only write their names into one shared list,
 * so a whole quit can be compared as an ordered array. A single name decides which step refuses,
 * and a test can change it between two quits. The folder test reads paths alone and starts
 * nothing.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopWindow } from '../Desktop.ts'
import { Application } from './Application.ts'

function makeApplication({ refused = '', commandLine = [] as string[] } = {}) {
  const heard: string[] = []
  const refuser = { name: refused }
  // `push` gives the new length, which is at least 1, so the comparison after it always runs and
  // decides the result.
  const hear = (name: string) => heard.push(name) && refuser.name === name
  const window = { close: () => !hear('close') } as DesktopWindow
  const application = new Application({
    program: resolve('dist/main.js'),
    arguments: commandLine,
    windows: () => [window],
    start: async () => {},
    stop: async () => void heard.push('stop'),
    kill: () => void heard.push('kill'),
  })
  for (const notice of ['beforeQuit', 'willQuit'] as const) {
    application.on(notice, (quit) => {
      if (hear(notice)) quit.refuse()
    })
  }
  return { application, heard, refuser }
}

test.each([
  { refused: 'beforeQuit', heard: ['beforeQuit'] },
  { refused: 'close', heard: ['beforeQuit', 'close'] },
  { refused: 'willQuit', heard: ['beforeQuit', 'close', 'willQuit'] },
])('a quit ends with the refusal of $refused, and the next one asks all again', async (example) => {
  // A real exit would end the test runner itself.
  const exit = vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
  onTestFinished(() => exit.mockRestore())
  const { application, heard, refuser } = makeApplication(example)
  application.quit()
  // `splice(0)` also empties the list, so the last check sees the second quit alone.
  expect(heard.splice(0)).toEqual(example.heard)

  refuser.name = ''
  application.quit()
  // The exit follows the promise of `stop`, so it has not happened yet when `quit` returns.
  await vi.waitFor(() => expect(exit).toHaveBeenCalledOnce())
  expect(heard).toEqual(['beforeQuit', 'close', 'willQuit', 'stop', 'kill'])
})

test('the user data folder carries the name, unless the command line chooses one', () => {
  vi.stubEnv('XDG_CONFIG_HOME', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { application } = makeApplication()
  application.setName('Tavrin Development')
  expect(application.folders.userData).toBe(join(homedir(), '.config', 'Tavrin Development'))

  // The value has an equals sign of its own: the folder must be `data=1`, not `data`.
  const chosen = makeApplication({ commandLine: ['--headless', '--user-data-dir=data=1'] })
  expect(chosen.application.folders.userData).toBe(resolve('data=1'))
})
