/**
 * One source of news for many listeners, open only while somebody listens. `open` returns how to
 * close it again.
 */
export function shareSource<News = void>(open: () => () => void) {
  const listeners = new Set<(news: News) => void>()
  let close = () => {}
  return {
    tell(news: News) {
      for (const listener of [...listeners]) listener(news)
    },
    subscribe(listener: (news: News) => void) {
      // Each subscription ends on its own, also when one function listens twice.
      const own = (news: News) => listener(news)
      listeners.add(own)
      if (listeners.size === 1) close = open()
      return () => {
        if (listeners.delete(own) && listeners.size === 0) close()
      }
    },
  }
}
