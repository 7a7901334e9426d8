/*
 * Serves the requests of `clerkProtocol` under a memory limit that is set before the first of
 * them. The name given to `initialize` is kept for `introduce`, while `count` reports its progress
 * and stops when aborted, and `misbehave` fails in the way it is asked to.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { limitMemory } from '../../src/platform/service/limitMemory.ts'
import { serveRequests } from '../../src/platform/service/serveRequests.ts'
import { diagnostics } from '../../src/shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'
import { clerkProtocol } from './clerkProtocol.ts'

// A background process for tests, which does as it is told, well or badly.
let name = ''
limitMemory(200_000_000)

const main = serveRequests('import', {
  protocol: clerkProtocol,
  oneAtATime: process.title === 'Tavrin Patient Clerk',
  handlers: {
    initialize(request) {
      if (!request.name) throw new ProductError('conflict', 'A clerk needs a name.', { desk: 1 })
      name = request.name
      return null
    },
    introduce() {
      diagnostics.emit('worker.request')
      return { name, processId: process.pid }
    },
    async count({ to, everyMs }, { signal, report }) {
      for (let number = 1; number <= to; number++) {
        await wait(everyMs)
        // An abort is noticed only after the wait. If it comes while 4 is due, 4 is announced
        // though 3 was the last number reported.
        if (signal.aborted) main.announce('interrupted', number)
        signal.throwIfAborted()
        report(number)
      }
      return to
    },
    misbehave({ how }) {
      if (how === 'refuse')
        throw new ProductError('policy-blocked', 'Not today.', { until: 'Monday' })
      if (how === 'fail') throw new RangeError('The pen broke.')
      if (how === 'fill the disk')
        throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
      if (how === 'crash') process.exit(3)
      const paper: Buffer[] = []
      // This loop never yields, so a hanging process handles no further message or timer. Swelling
      // adds a million bytes a round; a wrong answer skips the loop and returns a number where the
      // protocol has a string.
      while (how !== 'answer wrongly') if (how === 'swell') paper.push(Buffer.alloc(1_000_000, 1))
      return 1 as unknown as string
    },
  },
})
