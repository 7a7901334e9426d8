/*
 * Runs Services against a real child process that is bundled anew for each test. A test forks the
 * echo program, hands it one end of a port pair with the first message, and then talks over the
 * end it kept. Messages and exits are turned into promises, so each wait has to begin before the
 * awaited event can come.
 */
import { expect, onTestFinished, test } from 'vitest'
import { bundlePrograms } from '../../../test/support/bundlePrograms.ts'
import type { ServicePort, ServiceProcess } from '../Desktop.ts'
import { Services } from './Services.ts'

async function startServices() {
  const services = new Services(await bundlePrograms({ echo: 'test/programs/echoService.ts' }))
  onTestFinished(() => services.killAll())
  return services
}

/**
 * The near end comes back not yet started: the caller starts it once it is ready to listen.
 */
function connect(services: Services, service: ServiceProcess) {
  const [port, far] = services.createPortPair()
  service.post('hello', [far])
  return port
}

/**
 * Takes one message and removes its listener, so a later call waits for a new message.
 */
function next(source: ServicePort | ServiceProcess) {
  return new Promise((resolve) => {
    const remove = source.on('message', (message) => {
      remove()
      resolve(message)
    })
  })
}

const ended = (service: ServiceProcess) =>
  new Promise<number>((resolve) => service.on('exit', resolve))
const closed = (port: ServicePort) => new Promise<void>((resolve) => port.on('closed', resolve))

test('a service answers over its private port with every kind of value whole', async () => {
  const services = await startServices()
  const service = services.fork('echo.mjs', 'Tavrin Echo')
  // Listening begins before the greeting is sent, so the answer cannot be missed.
  const greeting = next(service)
  const port = connect(services, service)
  const values = {
    list: [1, undefined, null],
    at: new Date(0),
    bytes: Buffer.from([0, 255]),
    sizes: new Map([['a', 1n]]),
  }
  port.post(values)
  port.start()

  expect(await next(port)).toStrictEqual(values)
  expect(await greeting).toEqual({ received: 'hello' })

  const end = closed(port)
  port.post('close')
  await end
})

test('messages wait for the start of a port and keep their order across the hand-over', async () => {
  const services = await startServices()
  const [port, far] = services.createPortPair()
  for (let number = 0; number < 50; number++) port.post(number)
  // Numbers 0 to 49 are posted before the far end is handed over and 50 to 99 after it, so both
  // routes must join without a gap.
  const service = services.fork('echo.mjs', 'Tavrin Echo')
  service.post('hello', [far])
  for (let number = 50; number < 100; number++) port.post(number)
  await next(service)

  const numbers: unknown[] = []
  const all = new Promise<void>((resolve) => {
    port.on('message', (number) => {
      // `push` gives the new length, so 100 means that the last number is in.
      if (numbers.push(number) === 100) resolve()
    })
  })
  port.start()
  await all
  expect(numbers).toEqual([...Array(100).keys()])
})

test('a crash and a kill are told by their codes, and the service can be started again', async () => {
  const services = await startServices()
  const crashing = services.fork('echo.mjs', 'Tavrin Echo')
  const port = connect(services, crashing)
  port.start()
  const portEnd = closed(port)
  crashing.post('crash')
  expect(await ended(crashing)).toBe(3)
  await portEnd

  const killed = services.fork('echo.mjs', 'Tavrin Echo')
  killed.kill()
  // An end by signal counts as 128 plus its number: SIGTERM, 15, gives 143.
  expect(await ended(killed)).toBeGreaterThan(0)
  // The process has ended already, so the port must close by itself instead of waiting for an
  // answer.
  const late = connect(services, killed)
  late.start()
  await closed(late)

  const again = services.fork('echo.mjs', 'Tavrin Echo')
  again.post('hello')
  expect(await next(again)).toEqual({ received: 'hello' })

  const stubborn = next(again)
  again.post('ignore the end')
  // The answer shows that the service has taken the message before the kill comes. If SIGTERM then
  // has no effect, SIGKILL follows after 2000 ms.
  await stubborn
  again.kill()
  expect(await ended(again)).toBeGreaterThan(0)
})
