import '../../../src/bridge/bridge.ts'

const { listen, publish, request } = globalThis.pageMessaging

/** Lets a test run code with the rights of the page. */
const testing = {
  onRun: (listener: (code: unknown) => void) => listen('test.run', listener),
  answer: (answer: unknown) => request('test.answer', answer),
}

publish('testing', testing)
