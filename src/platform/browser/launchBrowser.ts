import { type ChildProcess, spawn } from 'node:child_process'
import { browserSwitches, firstAddress } from './browserSwitches.ts'

interface LaunchOptions {
  /** The browser's program file. */
  executable: string
  environment: NodeJS.ProcessEnv
  /** The browser's own folder, kept between starts. */
  profileFolder: string
  headless: boolean
}

export interface WindowSize {
  width: number
  height: number
}

/** A browser that has just been started, and may have ended before anybody speaks with it. */
export interface LaunchedBrowser {
  child: ChildProcess
  /** With the code that it has ended with; fails when it could not be started. */
  ended: Promise<number | null>
}

const firstSize = { width: 1440, height: 920 }

/** Starts the browser, which opens its first window by itself. */
export function launchBrowser(options: LaunchOptions): LaunchedBrowser {
  const switches = ['--remote-debugging-pipe=cbor', ...windowSwitches(options, firstSize)]
  const child = spawn(options.executable, switches, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: options.environment,
  })
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject)
    child.once('exit', resolve)
  })
  // Whoever speaks with it later hears of this, too.
  ended.catch(() => {})
  return { child, ended }
}

/** What a start of the browser needs to open a window, be it in the one that runs already. */
export function windowSwitches(options: LaunchOptions, { width, height }: WindowSize) {
  return [...browserSwitches(options), `--app=${firstAddress}`, `--window-size=${width},${height}`]
}
