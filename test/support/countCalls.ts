import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import type { MemoryRepository } from '../../src/workspace/repository/MemoryRepository.ts'
import type { TestClock } from './TestClock.ts'

/**
 * The same memory, and a way to let a clock stand still while documents are read and written, however
 * long that takes.
 */
export function countCalls(memory: MemoryRepository) {
  let begun = 0
  let underWay = 0
  const count = <T>(change: 1 | -1, work: () => T): T => {
    const end = () => {
      underWay -= change
    }
    underWay += change
    try {
      const answer = work()
      if (answer instanceof Promise) return answer.finally(end) as T
      end()
      return answer
    } catch (failure) {
      end()
      throw failure
    }
  }
  const counted = new Proxy(memory, {
    get(target, name) {
      const member = Reflect.get(target, name, target)
      if (typeof member !== 'function') return member
      return (...given: unknown[]) => {
        begun++
        // Work that others do within an operation may wait for the clock.
        const values = given.map((value) =>
          typeof value === 'function' ? (...of: unknown[]) => count(-1, () => value(...of)) : value,
        )
        return count(1, () => member.apply(target, values))
      }
    },
  })
  return {
    memory: counted,
    holdClock(clock: TestClock) {
      const { settled } = clock
      clock.settled = async () => {
        let before: number
        do {
          before = begun
          await settled()
          while (underWay > 0) await eventLoopTurn()
        } while (begun !== before)
      }
    },
  }
}
