import { readFileSync } from 'node:fs'

const patienceMs = 500
const stepMs = 20

/**
 * For the end of this process: ends what it has started, by force where that ignores a request. An agent
 * left at work would go on at the user's expense. Linux alone tells at once which processes these are.
 */
export function endChildren() {
  const children = childrenOf(process.pid)
  const signal = (name: NodeJS.Signals) => {
    for (const id of children.filter(isAlive)) process.kill(id, name)
  }
  try {
    signal('SIGTERM')
    const pause = new Int32Array(new SharedArrayBuffer(4))
    for (let waited = 0; waited < patienceMs && children.some(isAlive); waited += stepMs)
      Atomics.wait(pause, 0, 0, stepMs)
    signal('SIGKILL')
  } catch {
    // It has ended in this moment.
  }
}

function childrenOf(id: number) {
  return read(`/proc/${id}/task/${id}/children`).split(' ').filter(Boolean).map(Number)
}

/** One that has ended is listed until its parent takes notice. */
function isAlive(id: number) {
  const [, state] = /\) (\S)/.exec(read(`/proc/${id}/stat`)) ?? []
  return state !== undefined && state !== 'Z'
}

function read(file: string) {
  try {
    return readFileSync(file, 'utf8').trim()
  } catch {
    return ''
  }
}
