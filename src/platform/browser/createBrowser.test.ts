/*
 * Drives a browser through the test helpers and compares what a page can reach, what it is refused
 * and what comes back. The tests share one browser, except the microphone test, which starts its
 * own because it needs a different program. A test opens a window, runs script text in its page
 * with `browser.run` and compares the answer, while handlers on `channels` and `session` note what
 * the page asked for. A handler that must hear the page load is set before the window opens.
 * Channels, session and clipboard belong to the shared browser, so what one test sets there can
 * outlast it.
 */
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import { findBrowser } from './findBrowser.ts'
import {
  eventually,
  killPages,
  nextNotice,
  startTestBrowser,
  type TestBrowser,
} from './openTestWindow.ts'

let browser: TestBrowser
beforeAll(async () => {
  browser = await startTestBrowser()
})
// When the start fails, `browser` is still undefined here, and the question mark keeps a second
// error from joining the first.
afterAll(() => browser?.close())

test('the page sees one frozen object and speaks through it alone', async () => {
  const begun: string[] = []
  // Set before `open`, because the page sends `begin` while it loads. By the time `open` resolves,
  // exactly one such call must have come.
  browser.channels.handle('begin', ({ frame }) => begun.push(frame.url))
  browser.channels.handle('echo', (sender, ...values) => ({ frame: sender.frame, values }))
  browser.channels.handle('fail', () => {
    throw new Error('{"code":"not-found","message":"Nothing there"}')
  })
  const window = await browser.open()

  expect(window.url).toMatch(/^file:.*testPage\/index\.html$/)
  expect(begun).toEqual([window.url])
  expect(await browser.run(window, 'tav.invoke("echo", { a: 1 }, "b")')).toEqual({
    frame: { url: window.url, isMainFrame: true },
    values: [{ a: 1 }, 'b'],
  })
  await expect(browser.run(window, 'tav.invoke("fail")')).rejects.toThrow(
    '{"code":"not-found","message":"Nothing there"}',
  )
  // `Reflect.defineProperty` answers false where an assignment might fail silently or throw, so
  // the refusal can be compared as a value.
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
  // Answers with the length alone, so that the huge text travels in one direction only.
  browser.channels.handle('length', (_, text) => (text as string).length)
  const window = await browser.open()

  // The closing `0` makes the script's value a number instead of the function that `onEvent`
  // returns. That function is kept as `end`, to stop listening later.
  await browser.run(window, 'window.got = []; window.end = tav.onEvent((n) => got.push(n)); 0')
  // Nothing is awaited between the sends, so the next `run` also shows that events sent before it
  // are handled before it.
  for (let count = 0; count < 200; count++) window.send('event', count)
  expect(await browser.run(window, 'end(); got')).toEqual(Array.from({ length: 200 }, (_, n) => n))
  // `end()` was called in the previous script, so this event must leave the list at 200 entries.
  window.send('event', 200)
  expect(await browser.run(window, 'got.length')).toBe(200)

  expect(await browser.run(window, 'tav.invoke("length", "x".repeat(37_500_000))')).toBe(37_500_000)
  // Holds what breaks most easily when text is put into a script or cut into pieces: both quotes,
  // a backslash before an n, a real line break, U+2028, and trees that take two UTF-16 units each.
  const letters = `"it's" \\n \n\u2028${'🌲'.repeat(100_000)}`
  browser.channels.handle('letters', () => letters)
  expect(await browser.run(window, 'tav.invoke("letters")')).toBe(letters)

  await browser.run(window, 'window.got = []; tav.onEvent((text) => got.push(text.length)); 0')
  // Short events follow long ones, so a 1 that overtook the 5,000,000 before it would show in the
  // order of the lengths.
  for (const length of [5_000_000, 1, 500_000, 2]) window.send('event', 'x'.repeat(length))
  expect(await browser.run(window, 'got')).toEqual([5_000_000, 1, 500_000, 2])

  // As Escape does while the answer loads.
  const remove = window.page.on('Fetch.requestPaused', () => {
    // Removed first, so that only one paused request is interrupted and a further attempt can get
    // through.
    remove()
    window.page.send('Page.stopLoading')
  })
  expect(await browser.run(window, 'tav.invoke("letters")')).toBe(letters)
})

test('a page whose process dies is reported and comes back', async () => {
  const window = await browser.open()
  // The wait begins before the kill, so the notice can't slip by unheard.
  const gone = nextNotice(window, 'pageGone')
  killPages()
  expect(await gone).toEqual({ reason: 'killed', exitCode: 9 })
  // `send` throws at once instead of returning a failed promise, hence the function around it. The
  // window object itself stays usable, and `reload` gives it a page again.
  expect(() => window.send('event', 1)).toThrow(WindowGoneError)
  await window.reload()
  expect(await browser.run(window, 'Object.isFrozen(tav)')).toBe(true)
})

test('whether somebody is at the computer, as far as an open page can tell', async () => {
  expect(await browser.activityState(300)).toBe('active')
  const window = await browser.open()
  // Only a page that watches already hears of the user who is played here.
  expect(await browser.activityState(300)).toBe('active')
  // Sets both halves of the state together, so each call replaces the whole of what was played
  // before.
  const play = (isUserActive: boolean, isScreenUnlocked: boolean) =>
    window.page.send('Emulation.setIdleOverride', { isUserActive, isScreenUnlocked })
  await play(false, true)
  await eventually(() => browser.activityState(300)).toBe('idle')
  await play(false, false)
  // Both flags are false here, and the answer is `locked` and not `idle`: a locked screen counts
  // for more than an absent user. The change reaches the page with a delay, hence the repeated
  // asking.
  await eventually(() => browser.activityState(300)).toBe('locked')
  await play(true, true)
  await eventually(() => browser.activityState(300)).toBe('active')
})

test('nothing leads away from the page', async () => {
  const window = await browser.open()
  const closes = vi.fn()
  window.on('close', closes)
  // The title serves as a mark. It lives in this document only, so a reload or another page would
  // lose it.
  await browser.run(window, `document.title = 'still here'`)
  const ways = [
    `history.back()`,
    `location.href = 'about:blank'`,
    `location.href = URL.createObjectURL(new Blob(['<p>Elsewhere']))`,
  ]
  for (const way of ways) {
    // A navigation starts after the script has gone on, so the title is read only after 200 ms,
    // when leaving would have shown.
    await browser.run(window, `${way}; new Promise((later) => setTimeout(later, 200))`)
    expect(await browser.run(window, 'document.title')).toBe('still here')
  }
  expect(closes).not.toHaveBeenCalled()
})

test('frames and pages from elsewhere have nothing to speak with', async () => {
  const window = await browser.open()
  // The frame loads from the page's own origin, so its parent may look inside. The title proves
  // that the real page arrived, and that `undefined` doesn't merely come from an error page.
  const inFrame = `new Promise((resolve) => {
    const frame = document.createElement('iframe')
    frame.onload = () => resolve([typeof frame.contentWindow.tav, frame.contentDocument.title])
    frame.src = '/index.html'
    document.body.append(frame)
  })`
  expect(await browser.run(window, inFrame)).toEqual(['undefined', 'Tavrin'])

  const seen = new Promise((resolve) => {
    // The foreign page reports over the network: its script fetches `/seen-` with the type of
    // `tav` added. Other requests, such as the first one for `/`, get the same answer but don't
    // settle the promise.
    const server = createServer((request, response) => {
      response.setHeader('Content-Type', 'text/html')
      response.end('<script>fetch("/seen-" + typeof tav)</script>')
      if (request.url?.startsWith('/seen')) resolve(request.url)
    })
    onTestFinished(() => void server.close())
    // Port 0 lets the system pick a free one, which can be read only once the server listens.
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo
      // The navigation may take away the page that `run` waits for, so its failure is ignored and
      // the server's request decides.
      browser.run(window, `location.href = 'http://127.0.0.1:${port}/'`).catch(() => {})
    })
  })
  expect(await seen).toBe('/seen-undefined')
  // The window now shows a foreign page, which must get no events, so sending fails as it does
  // after a crash.
  expect(() => window.send('event', 1)).toThrow(WindowGoneError)
})

test('a document of the user is never a page or a script of ours', async () => {
  const reached: unknown[] = []
  browser.channels.handle('reached', (_, from) => reached.push(from))
  // Goes through `window.top`, because a frame has no `tav` of its own but could use the one above
  // it if it shared its origin.
  const speak = (from: string) => `window.top.tav.invoke('reached', '${from}')`
  browser.session.handlePreviews(async ({ url }) => {
    // The address ends with the tag's name, so the script element gets bare code, and the frame
    // and the later page get a document around it.
    const isScript = url.endsWith('script')
    const body = isScript ? speak('script') : `<script>${speak('document')}</script>`
    const type = isScript ? 'text/javascript' : 'text/html'
    return { status: 200, headers: { 'Content-Type': type }, body }
  })
  const window = await browser.open()
  // These paths begin with a slash, so they lie under the page's own origin, the second form that
  // `previewAddress` accepts. The first element that loads or fails settles the promise, and then
  // the same kind of address is tried as a whole page.
  const loadAll = `new Promise((resolve) => {
    for (const tag of ['iframe', 'script']) {
      const element = document.createElement(tag)
      element.onerror = element.onload = resolve
      element.src = '/tav-preview://library/' + tag
      document.body.append(element)
    }
  }).then(() => { location.href = '/tav-preview://library/page' })`
  await browser.run(window, loadAll)
  // The page's own code is still there to answer.
  expect(await browser.run(window, 'document.title')).toBe('Tavrin')

  // `JSON.stringify` makes a quoted literal of the markup, so that the quotes inside it can't end
  // the string early.
  const made = `new Blob([${JSON.stringify(`<script>${speak('blob')}</script>`)}], { type: 'text/html' })`
  const loaded = nextNotice(window, 'loaded')
  browser.run(window, `location.href = URL.createObjectURL(${made})`).catch(() => {})
  // A refused navigation brings no `loaded` notice, so a second's wait ends the race. Without any
  // wait the list would be empty simply because nothing had run yet.
  await Promise.race([loaded, new Promise((resolve) => setTimeout(resolve, 1000))])
  expect(reached).toEqual([])
})

test('the page asks for what it may not do itself', async () => {
  const window = await browser.open()
  const asked: string[] = []
  window.on('newWindowAsked', ({ url }) => asked.push(`open ${url}`))
  // The page's own `file:` navigations pass unnoted. The others are refused, which keeps the page
  // and the script that is still running in it.
  window.on('navigationAsked', (navigation) => {
    if (navigation.url.startsWith('file:')) return
    asked.push(`go to ${navigation.url}`)
    navigation.refuse()
  })

  const code = `(async () => {
    document.body.innerHTML += '<a target="_blank" href="https://b.example/">b</a>'
    document.querySelector('a').click()
    window.open('https://a.example/')
    location.href = 'https://c.example/'
    return Notification.requestPermission()
  })()`
  expect(await browser.run(window, code)).toBe('denied')
  // The notices come apart from the script's answer, so the list is asked for until all three are
  // there, in the order in which the page acted.
  await expect
    .poll(() => asked)
    .toEqual(['open https://b.example/', 'open https://a.example/', 'go to https://c.example/'])
})

test('a route of the page outlives a reload, with the headers of every response', async () => {
  const window = await browser.open()
  const start = window.url
  // Set after the window has opened, so only the reload brings a document with this policy. The
  // session is shared, so the headers are cleared afterwards.
  browser.session.setResponseHeaders({ 'Content-Security-Policy': "img-src 'none'" })
  onTestFinished(() => browser.session.setResponseHeaders({}))
  await browser.run(window, 'history.pushState(null, "", "/settings/models?open=1#last")')
  await window.reload()
  // The path `/settings/models` is dropped and the query and hash are kept, since the window's
  // address names the page's file.
  expect(window.url).toBe(`${start}?open=1#last`)
  const blocked = `new Promise((resolve) => {
    addEventListener('securitypolicyviolation', (event) => resolve(event.violatedDirective))
    new Image().src = '/picture.png'
  })`
  expect(await browser.run(window, blocked)).toBe('img-src')
})

test('a chosen file has its path, one without a place has none', async () => {
  const window = await browser.open()
  const file = join(browser.folder, 'bridge.js')
  await browser.run(window, `document.body.innerHTML = '<input type="file">'; 0`)
  // Asked of the page directly, because the next call needs a handle to the element, and this
  // answer carries its `objectId`.
  const { result } = await window.page.send('Runtime.evaluate', {
    expression: 'document.querySelector("input")',
  })
  await window.page.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId })
  const code = `tav.pathsOf([...document.querySelector('input').files, new File(['x'], 'x.png')])`
  expect(await browser.run(window, code)).toEqual([file, ''])
})

test('images fit their bounds, and a pasted one is at hand', async () => {
  const window = await browser.open()
  const draw = `window.draw = () => {
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: 400, height: 100 }).getContext('2d')
    return canvas
  }`
  const url = (await browser.run(window, `${draw}; draw().toDataURL()`)) as string
  // The picture's base64 text begins after the first comma of the data address.
  const bytes = Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')
  const bounds = { maximumWidth: 96, maximumHeight: 72 }
  const small = await browser.images.resize(bytes, { ...bounds, format: 'jpeg' })
  // The tighter bound decides: 96 / 400 is 0.24 and 72 / 100 is 0.72, so 400 by 100 becomes 96 by
  // 24.
  expect(small).toMatchObject({ width: 96, height: 24 })
  // A JPEG file begins with these three bytes, which shows that the PNG was really converted.
  expect(small?.bytes.subarray(0, 3).toString('hex')).toBe('ffd8ff')
  expect(await browser.images.resize(Buffer.from('no'), { ...bounds, format: 'png' })).toBeNull()

  // The text area gets the focus first, so that the later `paste` has a place to go.
  const copy = `new Promise((resolve) => draw().toBlob(resolve)).then((image) => {
    document.querySelector('textarea').focus()
    return navigator.clipboard.write([new ClipboardItem({ 'image/png': image })])
  })`
  // The page may copy only for five seconds after the user has touched it.
  await window.page.send('Runtime.evaluate', { expression: '0', userGesture: true })
  await browser.run(window, copy)
  window.edit('paste')
  await eventually(() => browser.clipboard.readImages()).toMatchObject([{ mediaType: 'image/png' }])
  await browser.clipboard.writeText('plain')
  window.edit('paste')
  await eventually(() => browser.run(window, `document.querySelector('textarea').value`)).toBe(
    'plain',
  )
  // The text has replaced the image, so an image pasted earlier must not be offered again.
  expect(await browser.clipboard.readImages()).toEqual([])
})

test('a yes to the microphone holds for one recording', async () => {
  const executable = await makeTalkingBrowser()
  const talking = await startTestBrowser({ executable })
  onTestFinished(talking.close)
  const window = await talking.open()
  const asked: unknown[] = []
  let isDictating = false
  // The window is left out, so that what remains can be compared with a plain object.
  talking.session.setPermissionHandler(({ window: _, ...request }) => {
    asked.push(request)
    return isDictating
  })
  // Reads the state before stopping the track, since a stopped one is no longer `live`. A refusal
  // comes back as the error's name instead of failing the run.
  const record = `navigator.mediaDevices.getUserMedia({ audio: true, video: false }).then(async (stream) => {
    const [track] = stream.getTracks()
    const { readyState } = track
    track.stop()
    return readyState
  }, (error) => error.name)`
  const right = `navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state)`

  expect(await talking.run(window, record)).toBe('NotAllowedError')
  isDictating = true
  expect(await talking.run(window, record)).toBe('live')
  // The handler would still say yes, yet the right is gone once the track has stopped, so another
  // recording has to ask anew.
  await eventually(() => talking.run(window, right)).toBe('denied')
  const request = { isMainFrame: true, url: window.url, permission: 'media', mediaTypes: ['audio'] }
  // Two entries, one for the refusal and one for the yes: querying the state doesn't ask the
  // handler.
  expect(asked).toEqual([request, request])
})

/** The browser of this computer with a made-up microphone. */
async function makeTalkingBrowser() {
  const folder = await makeTestFolder()
  const program = join(folder, 'browser')
  // `exec` puts the browser in the shell's place, so the process that was started is the browser
  // itself, and `"$@"` hands on its switches unchanged.
  const command = `exec "${findBrowser()}" "$@" --use-fake-device-for-media-stream`
  await writeFile(program, `#!/bin/sh\n${command}\n`, { mode: 0o755 })
  return program
}
