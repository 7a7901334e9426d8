import { type ChildProcess, fork } from 'node:child_process'
import { constants } from 'node:os'
import { resolve } from 'node:path'
import type { Readable } from 'node:stream'
import { Notices } from '../../shared/Notices.ts'
import type { DesktopServices, ServicePort, ServiceProcess } from '../Desktop.ts'
import { Port } from '../service/Port.ts'
import { ProcessLink } from '../service/ProcessLink.ts'

const patienceMs = 2000

/** Otherwise the C library of most Linux systems keeps much of what a process has freed. */
const returningMemory = { MALLOC_TRIM_THRESHOLD_: '131072' }

/** Background processes: Node.js programs that live at most as long as the main process. */
export class Services implements DesktopServices {
  #programFolder: string
  #running = new Set<ForkedService>()

  constructor(programFolder: string) {
    this.#programFolder = programFolder
  }

  fork(program: string, name: string): ServiceProcess {
    const service = new ForkedService(resolve(this.#programFolder, program), name)
    this.#running.add(service)
    service.on('exit', () => this.#running.delete(service))
    return service
  }

  createPortPair(): [ServicePort, ServicePort] {
    return Port.pair()
  }

  killAll() {
    for (const service of this.#running) service.kill()
  }
}

interface ServiceNotices {
  spawned: () => void
  message: (message: unknown, ports: ServicePort[]) => void
  exit: (code: number) => void
}

class ForkedService implements ServiceProcess {
  readonly name: string
  readonly stdout: Readable
  readonly stderr: Readable
  #process: ChildProcess
  #link: ProcessLink
  #notices = new Notices<ServiceNotices>()

  constructor(program: string, name: string) {
    this.name = name
    // Advanced serialization keeps `undefined`, dates, maps and binary data.
    this.#process = fork(program, {
      execArgv: [`--title=${name}`],
      env: { ...process.env, ...returningMemory },
      serialization: 'advanced',
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    this.stdout = this.#process.stdout!
    this.stderr = this.#process.stderr!
    this.#link = new ProcessLink('main', (envelope) => {
      // A service that has just died cannot be told anything; its exit is on the way.
      if (this.#process.connected) this.#process.send(envelope as object, () => {})
    })
    this.#link.channel.on('message', (message, ports) => {
      this.#notices.emit('message', message, ports)
    })
    this.#link.channel.start()
    this.#process.on('message', (envelope) => this.#link.receive(envelope))
    this.#process.on('spawn', () => this.#notices.emit('spawned'))
    this.#tellExit()
  }

  get pid() {
    return this.#process.pid
  }

  post(message: unknown, ports?: ServicePort[]) {
    this.#link.channel.post(message, ports)
  }

  kill() {
    this.#process.kill()
    // One that handles the signal itself can hang before it comes to that.
    const force = setTimeout(() => this.#process.kill('SIGKILL'), patienceMs).unref()
    this.#process.once('exit', () => clearTimeout(force))
  }

  on<K extends keyof ServiceNotices>(notice: K, listener: ServiceNotices[K]) {
    return this.#notices.on(notice, listener)
  }

  // The last messages can still be in the pipe when the process has ended: they come first.
  async #tellExit() {
    const disconnected = new Promise((resolve) => this.#process.once('disconnect', resolve))
    const code = await new Promise<number>((resolve) => {
      this.#process.once('exit', (code, signal) => {
        resolve(code ?? 128 + (signal ? constants.signals[signal] : 0))
      })
      this.#process.on('error', () => {
        if (this.#process.pid === undefined) resolve(1)
      })
    })
    if (this.#process.pid !== undefined) await disconnected
    this.#link.end()
    this.#notices.emit('exit', code)
  }
}
