/*
 * Declares the requests to prepare, transcribe and cancel a dictation, which all carry the same
 * id.
 */
import * as z from 'zod'
import { DictationLimits } from '../records/dictation.ts'
import { cancelled, request } from './channel.ts'

/** The window makes a fresh id for each dictation. */
const dictation = z.object({ id: z.uuid() })
/**
 * Base64 writes each 3 bytes, or a last part of them, as 4 characters: 10 bytes make 4 groups, so
 * 16 characters.
 */
const longestAudio = Math.ceil(DictationLimits.maximumBytes / 3) * 4

export const dictationChannels = {
  'dictation.prepare': request(dictation, z.object({ ready: z.boolean() })),
  'dictation.transcribe': request(
    dictation.extend({
      audioBase64: z.string().min(4).max(longestAudio),
      mediaType: z.enum([
        'audio/webm',
        'audio/webm;codecs=opus',
        'audio/ogg',
        'audio/ogg;codecs=opus',
        'audio/mp4',
        'audio/wav',
      ]),
    }),
    z.object({ text: z.string() }),
  ),
  'dictation.cancel': request(dictation, cancelled),
}
