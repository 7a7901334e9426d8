const { listen, pathOfFile, publish, request } = globalThis.pageMessaging

publish('tav', {
  invoke: (channel: string, ...values: unknown[]) => request(channel, ...values),
  pathsOf: (files: File[]) => Promise.all(files.map(pathOfFile)),
  onRun: (listener: (payload: unknown) => void) => listen('run', listener),
  onEvent: (listener: (payload: unknown) => void) => listen('event', listener),
})

// A bridge may speak before there is a page.
request('begin').catch(() => {})
