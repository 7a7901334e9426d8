/*
 * Plays previews through a real page, with a handler that serves a small picture from memory and a
 * large sound file by ranges. It checks that addresses arrive unchanged, that a fetch gets exactly
 * its range, and that playing and seeking don't hold the whole file in memory.
 */
import { createReadStream } from 'node:fs'
import { open, stat, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PreviewRequest } from '../Desktop.ts'
import { startTestBrowser } from './openTestWindow.ts'

test('previews reach images, fetches and media elements, long films in small pieces', async () => {
  const browser = await startTestBrowser()
  onTestFinished(browser.close)
  const film = join(browser.folder, 'film.wav')
  await makeSilentFilm(film, 500_000_000)
  const asked: PreviewRequest[] = []
  browser.session.handlePreviews(async (request) => {
    asked.push(request)
    if (request.url.startsWith('tav-preview://library/picture')) {
      const body = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>'
      return { status: 200, headers: { 'Content-Type': 'image/svg+xml' }, body }
    }
    return answerRange(film, request.headers.range)
  })
  const window = await browser.open()

  const picture = 'tav-preview://library/picture%201?revision=2'
  expect(
    await browser.run(
      window,
      `new Promise((resolve, reject) => {
        const image = new Image()
        image.onload = () => resolve([image.naturalWidth, image.naturalHeight])
        image.onerror = () => reject('no image')
        image.src = '${picture}'
      })`,
    ),
  ).toEqual([30, 20])
  // The escaped space and the query must reach the handler as written, and the picture must be
  // asked for only once.
  expect(asked).toMatchObject([{ method: 'GET', url: picture }])

  // Both ends count, so 10 to 3000009 is 3,000,000 bytes. That is more than one media piece of
  // 2,097,152, which shows that a fetch isn't cut.
  expect(
    await browser.run(
      window,
      `fetch('tav-preview://library/film?revision=1', { headers: { Range: 'bytes=10-3000009' } }).then(
        async (answer) => [answer.status, (await answer.arrayBuffer()).byteLength],
      )`,
    ),
  ).toEqual([206, 3_000_000])

  // There only when Node exposes its collector; it clears earlier garbage so that the comparison
  // starts low.
  global.gc?.()
  const before = process.memoryUsage().rss
  // After each jump it waits until the time moves past the target, since a finished seek alone
  // doesn't prove that sound is playing. The file lasts about 2604 seconds: 499,999,956 bytes at
  // 192,000 a second.
  const played = await browser.run(
    window,
    `new Promise(async (resolve, reject) => {
      const film = document.createElement('audio')
      film.muted = true
      film.onerror = () => reject(film.error.message)
      film.src = 'tav-preview://library/film?revision=1'
      await film.play()
      const times = []
      for (const time of [film.duration * 0.9, film.duration / 2, 10]) {
        film.currentTime = time
        await new Promise((seeked) => { film.onseeked = seeked })
        while (film.currentTime <= time) await new Promise((later) => setTimeout(later, 20))
        times.push(!film.paused)
      }
      resolve({ times, long: film.duration > 1000 })
    })`,
  )
  expect(played).toEqual({ times: [true, true, true], long: true })
  expect(process.memoryUsage().rss - before).toBeLessThan(64 * 1024 * 1024)
})

/** A sound file of any length, whose silence takes no room on the disk. */
async function makeSilentFilm(path: string, size: number) {
  // A WAV header of 44 bytes. The first size leaves out the 8 bytes before it, the last one the
  // whole header. Two channels of 16 bits make 4 bytes a frame, and 48,000 frames make 192,000
  // bytes a second.
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(size - 8, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(2, 22)
  header.writeUInt32LE(48_000, 24)
  header.writeUInt32LE(192_000, 28)
  header.writeUInt16LE(4, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(size - 44, 40)
  const file = await open(path, 'w')
  await file.write(header)
  await file.close()
  // Lengthens the file with zeros, which are silence in 16-bit sound.
  await truncate(path, size)
}

async function answerRange(path: string, range = '') {
  const { size } = await stat(path)
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? []
  // Fails on purpose, so a request without a range can't quietly load everything.
  if (from === undefined) throw new Error('A whole film was asked for.')
  const start = Number(from)
  // The end is inclusive and kept within the file, hence the `+ 1` in the length below.
  const end = to ? Math.min(Number(to), size - 1) : size - 1
  return {
    status: 206,
    headers: {
      'Content-Type': 'audio/wav',
      'Accept-Ranges': 'bytes',
      'Content-Length': String(end - start + 1),
      'Content-Range': `bytes ${start}-${end}/${size}`,
    },
    body: createReadStream(path, { start, end }),
  }
}
