/*
 * Drives the dictation service with a real transcriber over substitute programs whose output, exit
 * code and endlessness each test orders. The tests cover the normal course and its failures,
 * cancelling at each stage, and the two time limits. Several calls are deliberately left without
 * await, because the service changes its stage before its first await and the tests look at that
 * moment.
 */
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTranscriptionPrograms } from '../../../test/support/makeTranscriptionPrograms.ts'
import { WhisperTranscriber } from '../../library/transcription/WhisperTranscriber.ts'
import { DictationService } from './DictationService.ts'

// Fake timers left on by a failed test would stall the tests after it.
afterEach(() => void vi.useRealTimers())

const audioBase64 = Buffer.from('sound').toString('base64')
const mediaType = 'audio/webm'

async function openDictation() {
  const programs = await makeTranscriptionPrograms()
  const service = new DictationService(new WhisperTranscriber(programs.root))
  const transcribe = (id: string, audio = audioBase64) =>
    service.transcribe({ id, audioBase64: audio, mediaType })
  return { programs, service, transcribe }
}

test('what the user says is written down, one dictation at a time', async () => {
  const { programs, service, transcribe } = await openDictation()
  const id = randomUUID()
  // Without a prepare there is no active dictation, so the sound is refused before it is decoded.
  await expect(transcribe(id)).rejects.toThrow('Dictation expired. Record your message again.')
  // Not awaited yet: the dictation already holds the place, but the microphone has to stay closed
  // until the transcriber is known to be available.
  const preparing = service.prepare(id)
  expect(service.microphoneEnabled).toBe(false)
  await expect(service.prepare(randomUUID())).rejects.toThrow('Dictation is already in progress.')
  await preparing
  expect(service.microphoneEnabled).toBe(true)
  // The microphone closes as soon as transcribing begins, not when the text arrives.
  const text = transcribe(id)
  expect(service.microphoneEnabled).toBe(false)
  expect(await text).toBe('Call the harbor.')

  // Each round takes a new id and prepares again, which also shows that the failure before it
  // freed the place.
  const dictate = async (audio?: string) => {
    const next = randomUUID()
    await service.prepare(next)
    return transcribe(next, audio)
  }
  const unreadable = 'The recording could not be read. Try again.'
  // The first lacks its padding and the second holds a line break. Both would decode to the same
  // five bytes as the proper text, so a lenient decoder alone would accept them.
  await expect(dictate('c291bmQ')).rejects.toThrow(unreadable)
  await expect(dictate('c29\n1bmQ=')).rejects.toThrow(unreadable)
  // A single blank is trimmed to nothing and counts as no speech.
  await programs.order({ heard: [[' ', 0, 1]] })
  await expect(dictate()).rejects.toThrow('No speech was detected.')
  await programs.order({ heard: [], exitCode: 1 })
  await expect(dictate()).rejects.toThrow('Could not transcribe the recording. Please try again.')
  // With the model file overwritten, it is prepare that refuses, so no sound is sent.
  await writeFile(programs.model, 'modem')
  await expect(dictate()).rejects.toThrow('Local speech recognition is unavailable.')
})

test('a dictation can be cancelled at each step', async () => {
  const { programs, service, transcribe } = await openDictation()
  const id = randomUUID()
  // Nothing is active, so the answer is false, but the id is kept and refuses the next prepare
  // once.
  expect(service.cancel(id)).toBe(false)
  await expect(service.prepare(id)).rejects.toThrow('Dictation cancelled.')

  const preparing = service.prepare(id)
  // Cancelling without an id remembers none, which is why the same id can be prepared again below.
  expect(service.cancel()).toBe(true)
  await expect(preparing).rejects.toThrow('Dictation cancelled.')

  await service.prepare(id)
  expect(service.cancel(randomUUID())).toBe(false)
  expect(service.cancel(id)).toBe(true)
  expect(service.microphoneEnabled).toBe(false)
  await expect(transcribe(id)).rejects.toThrow('Dictation expired.')

  // The program never ends by itself, so the rejection below depends on the abort reaching it.
  await programs.order({ heard: [], endless: true })
  const last = randomUUID()
  await service.prepare(last)
  const transcribing = transcribe(last)
  expect(service.cancel(last)).toBe(true)
  await expect(transcribing).rejects.toThrow('Dictation cancelled.')
  // The place is free again once the cancelled transcription has been rejected.
  await service.prepare(randomUUID())
  // Ends the last dictation, whose timer would otherwise outlive the test.
  service.cancel()
})

test('a dictation that the window has forgotten ends, and so does an endless one', async () => {
  // Just these two are replaced, so file work and child processes go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { programs, service, transcribe } = await openDictation()
  const [forgotten, endless] = [randomUUID(), randomUUID()]
  await service.prepare(forgotten)
  // Covers the longest recording and the extra minute after it, when the service's own timer
  // cancels the dictation.
  vi.advanceTimersByTime(360_000)
  expect(service.microphoneEnabled).toBe(false)
  await expect(transcribe(forgotten)).rejects.toThrow('Dictation expired.')

  await programs.order({ heard: [], endless: true })
  await service.prepare(endless)
  const late = transcribe(endless)
  // The timer was set during the call above, before its first await, so the clock can be moved on
  // at once.
  vi.advanceTimersByTime(120_000)
  await expect(late).rejects.toThrow('Transcription took too long. Try a shorter recording.')
})
