import { existsSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Start } from '../Start.ts'
import { habits } from './habits.ts'
import {
  type Asked,
  type Ending,
  follow,
  isMeant,
  type Rule,
  type Step,
  StepFailed,
  type TakeStep,
} from './Model.ts'
import { messagesOf } from './messagesOf.ts'
import { sampleOf } from './sampleOf.ts'

/** Where a test listens that plays the model itself. */
export const testSocket = (worldFolder: string) => join(worldFolder, 'test.sock')

/** What the test says to an agent that asked it. */
export type TestMessage = { id: number; take: Step } | { end: Ending | null }

/** Lets the model answer: as the test says, else as the world's rules do, else in the plainest way. */
export async function decide(start: Start, asked: Asked, take: TakeStep): Promise<Ending> {
  start.note({ asked })
  const order = await start.beginAction(`${asked.agent} model`)
  if (order?.status || order?.error) {
    const { status, error: message, retryAfter } = order
    const resetsAt = retryAfter ? new Date(Date.now() + retryAfter * 1000) : null
    return { failure: { status, message, resetsAt } }
  }
  const { longestPrompt } = start.world.read(asked.agent)
  if (longestPrompt !== null && asked.prompt.length > longestPrompt) {
    return { failure: { status: 400, message: 'Prompt is too long' } }
  }
  const worldFolder = start.world.folder
  const { stopsAfter, isHasty, days } = order ?? {}
  if (isHasty) asked = { ...asked, isHasty }
  if (days) asked = { ...asked, days }
  if (stopsAfter !== undefined) take = takeAtMost(stopsAfter, take)
  const directed = await askTest(worldFolder, asked, take)
  if (directed) return directed
  const rules = [...(await rulesOf(worldFolder)), ...habits]
  const rule = rules.find(({ when }) => isMeant(when, asked))
  if (rule) return follow(rule.does, asked, take)
  return asked.schema ? { value: sampleOf(asked.schema) } : { text: asked.prompt }
}

function takeAtMost(calls: number, take: TakeStep): TakeStep {
  let count = 0
  return async (step) => {
    if ('use' in step && step.use !== 'ToolSearch' && ++count > calls) {
      throw new StepFailed('The model has no more time.')
    }
    return take(step)
  }
}

async function rulesOf(worldFolder: string): Promise<Rule[]> {
  const file = join(worldFolder, 'rules.mjs')
  return existsSync(file) ? (await import(pathToFileURL(file).href)).default : []
}

async function askTest(worldFolder: string, asked: Asked, take: TakeStep) {
  const path = testSocket(worldFolder)
  if (!existsSync(path)) return null
  const socket = connect(path)
  const tell = (message: object) => socket.write(`${JSON.stringify(message)}\n`)
  tell(asked)
  // Nothing comes when the test has ended and left its socket behind.
  for await (const message of messagesOf(socket) as AsyncIterable<TestMessage>) {
    if ('end' in message) {
      socket.end()
      return message.end
    }
    // Not awaited: a model may make several calls at once.
    const { id } = message
    take(message.take).then(
      (value) => tell({ id, value }),
      (error: Error) => tell({ id, error: error.message }),
    )
  }
  return null
}
