const { appendFileSync, readFileSync } = require('node:fs')

// Comes before the main process's own code, and notes for how long its event loop was held up: in
// milliseconds of a processor, since a busy machine holds up everybody.
if (process.env.PAUSES && process.argv[1]?.endsWith('main.js')) {
  const ownTime = () => Number(readFileSync('/proc/self/schedstat', 'latin1').split(' ')[0]) / 1e6
  let before = ownTime()
  setInterval(() => {
    const now = ownTime()
    if (now - before > 20) appendFileSync(process.env.PAUSES, `${Date.now()} ${now - before}\n`)
    before = ownTime()
  }, 2).unref()
}
