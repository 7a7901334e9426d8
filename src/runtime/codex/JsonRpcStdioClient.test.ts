/*
 * Tests the client against a real child process that is steered by the messages it receives.
 * "write" makes it print given pieces, "deafen" stops its reading, "silence" stops its echo, and
 * other lines come back as a "read" notification. Where time matters, fake timers replace the
 * client's timers, while the child runs on in real time.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { JsonRpcStdioClient } from './JsonRpcStdioClient.ts'

/** A program that writes each piece as it is told to, and gives back each line that it reads. */
const program = `
  require('node:readline').createInterface({ input: process.stdin }).on('line', async (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'deafen') return process.stdin.pause()
    if (method === 'silence') return (console.log = () => {})
    if (method !== 'write') return console.log(JSON.stringify({ method: 'read', params: { line } }))
    for (const piece of params.pieces) {
      process.stdout.write(Buffer.from(piece.replace('ID', id), 'latin1'))
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
  })
`

function open(options?: { jsonRpc: boolean }) {
  const child = spawn(process.execPath, ['-e', program])
  const client = new JsonRpcStdioClient(child, options)
  onTestFinished(() => client.dispose())
  const read: unknown[] = []
  client.on('notification', (method, { line }) => {
    if (method === 'read') read.push(JSON.parse(line as string))
  })
  return { child, client, read }
}

// Also restores real timers after a test that failed halfway, so that the next one does not hang.
afterEach(() => vi.useRealTimers())

const stopped = 'The ChatGPT runtime stopped. Reconnect to continue.'

test('answers are put together from any pieces, and found by their number', async () => {
  const { client } = open()
  const notices: unknown[] = []
  client.on('notification', (...notice) => notices.push(notice))
  // Without pieces the program prints nothing, so this request, number 1, waits until the pieces
  // of the second one carry its answer.
  const first = client.request('write', { pieces: [] })
  // "é" as two bytes, each in a piece of its own; then two messages and an answer to nobody.
  const pieces = [
    '{"id":ID,"result":"caf\u00c3',
    '\u00a9"}\n \n{"method":"a"}\n{"id":99}\n{"method"',
    ':"b"}\n{"id":1,"result":5}\n',
  ]
  expect(await client.request('write', { pieces })).toBe('café')
  expect(await first).toBe(5)
  // A notification without parameters arrives with an empty object. The blank line and the answer
  // to number 99 leave no trace.
  expect(notices).toEqual([
    ['a', {}],
    ['b', {}],
  ])
})

test.each([
  [
    '{"id":ID,"error":{"code":-32600,"message":"Bad"}}\n',
    'The ChatGPT runtime rejected the request.',
  ],
  ['Panic!\n', stopped],
])('a request that is answered with %j fails', async (piece, message) => {
  const { client } = open()
  await expect(client.request('write', { pieces: [piece] })).rejects.toThrow(message)
})

test('a request that takes too long fails alone', async () => {
  const { client } = open()
  const late = client.request('write', { pieces: [] }, 50)
  await expect(late).rejects.toThrow('The ChatGPT runtime did not respond in time.')
  // The late answer to number 1 comes first and must be ignored without harm to the request that
  // still waits.
  expect(await client.request('write', { pieces: ['{"id":1}\n{"id":ID,"result":2}\n'] })).toBe(2)
})

test('a program that says nothing at all is given up, but not for a mailbox that is silent', async () => {
  const { client } = open()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const waitInVain = async () => {
    // The expectation is attached before the clock moves, so that the rejection already has a
    // handler when it comes.
    const late = expect(client.request('write', { pieces: [] })).rejects.toThrow('in time')
    vi.advanceTimersByTime(45_000)
    await late
  }
  // A "write" without pieces prints nothing, so this notification must be the echo of another line
  // that the client has sent. It is the sign of life that keeps the client open.
  const lifeSign = once(client, 'notification')
  await waitInVain()
  await lifeSign
  vi.advanceTimersByTime(15_000)
  expect(client.isClosed).toBe(false)

  // The echo is now gone as well, so the same wait ends with the client closed.
  client.notify('silence')
  await waitInVain()
  const closed = once(client, 'closed')
  vi.advanceTimersByTime(15_000)
  await closed
})

test('what the program asks is answered under its own number', async () => {
  const { client, read } = open({ jsonRpc: true })
  // The second line answers the "write" itself, so ask() resolves after the program's question has
  // come in.
  const ask = (id: string) =>
    client.request('write', { pieces: [`{"id":${id},"method":"sum"}\n{"id":ID}\n`] })
  await ask('"x"')
  client.setRequestHandler((method) => ({ method }))
  // The number 0 is a valid id and must not be taken for a missing one.
  await ask('0')
  await expect
    .poll(() => read)
    .toEqual([
      {
        jsonrpc: '2.0',
        id: 'x',
        error: { code: -32603, message: 'Tavrin could not complete this request.' },
      },
      { jsonrpc: '2.0', id: 0, result: { method: 'sum' } },
    ])
})

test('the end of the program fails all that waits, and what comes later', async () => {
  const { child, client } = open()
  const waiting = client.request('write', { pieces: [] })
  child.kill('SIGKILL')
  await expect(waiting).rejects.toThrow(stopped)
  await expect(client.request('write', { pieces: [] })).rejects.toThrow(stopped)
})

test('messages wait for a program that reads slowly, but not for one that reads no more', async () => {
  const { child, client } = open()
  // Makes sure that the program is running and reading before the clock is replaced.
  await client.request('write', { pieces: ['{"id":ID}\n'] })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  client.notify('deafen')
  // Far more than a pipe holds, so the message stays unsent while the program does not read.
  client.notify('much', { text: 'A'.repeat(20_000_000) })
  // At 44 seconds the program is still allowed to be slow; 2 more take it past the limit and it is
  // ended.
  vi.advanceTimersByTime(44_000)
  expect(child.killed).toBe(false)
  const ended = once(child, 'exit')
  vi.advanceTimersByTime(2000)
  await ended
})
