import { createReadStream } from 'node:fs'
import { open, stat, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PreviewRequest } from '../Desktop.ts'
import { nextNotice, startTestBrowser } from './openTestWindow.ts'

test('the page sees one frozen object and speaks through it alone', async () => {
  const browser = await startTestBrowser()
  browser.channels.handle('echo', (sender, ...values) => ({ frame: sender.frame, values }))
  browser.channels.handle('fail', () => {
    throw new Error('{"code":"not-found","message":"Nothing there"}')
  })
  const window = await browser.open()

  expect(window.url).toMatch(/^file:.*testPage\/index\.html$/)
  expect(await browser.run(window, 'tav.invoke("echo", { a: 1 }, "b")')).toEqual({
    frame: { url: window.url, isMainFrame: true },
    values: [{ a: 1 }, 'b'],
  })
  await expect(browser.run(window, 'tav.invoke("fail")')).rejects.toThrow(
    '{"code":"not-found","message":"Nothing there"}',
  )
  expect(
    await browser.run(
      window,
      `({
        members: Object.keys(tav),
        frozen: Object.isFrozen(tav),
        replaced: Reflect.defineProperty(window, 'tav', { value: 1 }),
        others: Object.getOwnPropertyNames(window).filter((name) => /desktop|messaging/i.test(name)),
      })`,
    ),
  ).toEqual({
    members: ['invoke', 'pathsOf', 'onRun', 'onEvent'],
    frozen: true,
    replaced: false,
    others: [],
  })
})

test('events arrive in order, and large values whole', async () => {
  const browser = await startTestBrowser()
  browser.channels.handle('length', (_, text) => (text as string).length)
  browser.channels.handle('text', (_, length) => 'x'.repeat(length as number))
  const window = await browser.open()

  await browser.run(window, 'window.got = []; window.end = tav.onEvent((n) => got.push(n)); 0')
  for (let count = 0; count < 200; count++) window.send('event', count)
  expect(await browser.run(window, 'end(); got')).toEqual(Array.from({ length: 200 }, (_, n) => n))
  window.send('event', 200)
  expect(await browser.run(window, 'got.length')).toBe(200)

  expect(await browser.run(window, 'tav.invoke("length", "x".repeat(37_500_000))')).toBe(37_500_000)
  const text = 'tav.invoke("text", 20_000_000).then((text) => text.length)'
  expect(await browser.run(window, text)).toBe(20_000_000)
})
