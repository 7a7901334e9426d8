import { openParentChannel } from '../../src/platform/service/ParentChannel.ts'

// A background process for tests: answers over every port that it is handed, and crashes when told.
const parent = openParentChannel()
parent.on('message', (message, ports) => {
  if (message === 'crash') process.exit(3)
  if (message === 'ignore the end') process.on('SIGTERM', () => {})
  for (const port of ports) {
    port.on('message', (value) => {
      if (value === 'close') port.close()
      else port.post(value)
    })
    port.start()
  }
  parent.post({ received: message })
})
