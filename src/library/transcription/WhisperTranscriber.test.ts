/*
 * Tests transcription with programs that are told through order what to hear and that report
 * through calls how they were run. The tests cover command lines, clearing up, stopping,
 * verification, and the digest of a signed Windows program. An order has to come before the
 * transcription it is meant for, and the calls add up within a test.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { makeTranscriptionPrograms } from '../../../test/support/makeTranscriptionPrograms.ts'
import { DictationLimits } from '../../shared/records/dictation.ts'
import { signingInvariantImage } from './signingInvariantImage.ts'
import { WhisperTranscriber } from './WhisperTranscriber.ts'

// The first test changes TMPDIR, which must not reach the tests after it.
afterEach(() => void vi.unstubAllEnvs())

const recording = Buffer.from('sound')
const item = { itemId: 'interview', revision: 'a'.repeat(64) }

test('a recording becomes one line, and nothing of it stays', async () => {
  const programs = await makeTranscriptionPrograms()
  const temporary = await makeTestFolder()
  // On POSIX systems tmpdir reads this at each call, so the work's folders land where the test can
  // list them.
  vi.stubEnv('TMPDIR', temporary)
  await programs.order({
    heard: [
      ['Call the harbor.', 0, 900],
      ['  ', 900, 1000],
      ['Today.', 1000, 1500],
    ],
  })
  const transcriber = new WhisperTranscriber(programs.root)
  const { signal } = new AbortController()
  // The entry of spaces is trimmed to nothing and dropped, so a single space stands between the
  // sentences.
  expect(await transcriber.transcribeRecording(recording, signal)).toBe('Call the harbor. Today.')
  const [converter, recogniser] = await programs.calls()
  // Cuts paths to their last part, since the temporary folder has another name on each run.
  // Options have no slash and stay as they are.
  const names = (call: string[]) =>
    call
      .slice(1)
      .map((part) => basename(part))
      .join(' ')
  expect(names(converter!)).toBe(
    '-nostdin -hide_banner -loglevel error -i recording -t 300 -vn -ac 1 -ar 16000 -c:a pcm_s16le normalized.wav',
  )
  expect(names(recogniser!)).toBe(
    '-m ggml-base.bin -f normalized.wav -oj -of transcript -np -t 2 -l auto',
  )
  // One byte over the limit is enough to be refused, before any program is called.
  const tooLong = Buffer.alloc(DictationLimits.maximumBytes + 1)
  await expect(transcriber.transcribeRecording(tooLong, signal)).rejects.toThrow('too large')

  await programs.order({ heard: [], endless: true })
  const stop = new AbortController()
  const stopped = transcriber.transcribeRecording(recording, stop.signal)
  // The first transcription made two calls, so a fourth means that the second one's recogniser has
  // started before the abort.
  await vi.waitFor(async () => expect(await programs.calls()).toHaveLength(4))
  stop.abort()
  await expect(stopped).rejects.toThrow()
  // Finished and stopped work must both have removed their folders.
  expect(await readdir(temporary)).toEqual([])
})

test('a recording of the library keeps the time of each sentence', async () => {
  const programs = await makeTranscriptionPrograms()
  await programs.order({ heard: [['Hello.', 500, 12_000]] })
  const transcriber = new WhisperTranscriber(programs.root)
  const path = programs.model
  expect(await transcriber.transcribe({ item, path })).toMatchObject({
    ...item,
    method: 'packaged-whisper-base-v1',
    segments: [{ text: 'Hello.', locator: { kind: 'time-range', startMs: 500, endMs: 12_000 } }],
  })
  // A failed exit is a plain error and gets the prefix expected below.
  await programs.order({ heard: [], exitCode: 3 })
  await expect(transcriber.transcribe({ item, path })).rejects.toThrow(
    /^Local media transcription failed: /,
  )
})

test('programs that are missing or were changed never run', async () => {
  const programs = await makeTranscriptionPrograms()
  const transcriber = new WhisperTranscriber(programs.root)
  expect(await transcriber.available()).toBe(true)
  await writeFile(programs.model, 'modem')
  expect(await transcriber.available()).toBe(false)
  // This is a ProductError already, so its message comes through without the prefix for failed
  // transcriptions.
  await expect(transcriber.transcribe({ item, path: programs.model })).rejects.toThrow(
    `Packaged media resource failed verification: ${basename(dirname(programs.model))}/ggml-base.bin`,
  )
  expect(await programs.calls()).toEqual([])
  expect(await new WhisperTranscriber('/nowhere').available()).toBe(false)
})

test('signing a Windows program leaves its digest as it was', () => {
  // Builds the headers of a PE file by hand, with one section of 201 bytes from offset 400, which
  // ends at 601 with the file.
  const program = Buffer.alloc(601, 1)
  const optional = 88
  program.fill(0, 0, 400)
  program.writeUInt16LE(0x5a4d, 0)
  program.writeUInt32LE(64, 60)
  program.writeUInt32LE(0x4550, 64)
  program.writeUInt16LE(1, 70)
  program.writeUInt16LE(240, 84)
  program.writeUInt16LE(0x20b, optional)
  program.writeUInt32LE(16, optional + 108)
  program.writeUInt32LE(201, optional + 240 + 16)
  program.writeUInt32LE(400, optional + 240 + 20)

  // Signing adds a certificate table at a multiple of eight: 601 and 7 bytes of padding make 608,
  // and 16 more make 624. The checksum and the table's entry in the header change as well, and the
  // image must show none of this.
  const signed = Buffer.concat([program, Buffer.alloc(7), Buffer.alloc(16, 9)])
  signed.writeUInt32LE(1234, optional + 64)
  signed.writeUInt32LE(608, optional + 144)
  signed.writeUInt32LE(16, optional + 148)
  const image = signingInvariantImage(program)
  expect(signingInvariantImage(signed).equals(image)).toBe(true)

  // Offset 500 lies in the section's own data, so this change has to show.
  program[500] = 2
  expect(signingInvariantImage(program).equals(image)).toBe(false)
  // With a byte after it, the table no longer ends where the file does.
  const extended = Buffer.concat([signed, Buffer.from('x')])
  expect(() => signingInvariantImage(extended)).toThrow('Invalid PE certificate table.')
  expect(() => signingInvariantImage(Buffer.from('#!/bin/sh'))).toThrow('Expected a PE executable.')
})
