import { fork } from 'node:child_process'
import { join } from 'node:path'
import { bundles } from './bundles.js'
import { preparePackages, projectFolder } from './prepare.js'

// Rebuilds what changes. A changed page is loaded again; anything else starts the application anew.

preparePackages()
let application
let restarting = false
let settle

await Promise.all(
  bundles().map(({ name, watch }) =>
    watch(() => {
      if (!application) return
      console.log(`Built ${name}.`)
      if (name === 'index') application.send('reload')
      else {
        // Several bundles that share a file end one after the other.
        clearTimeout(settle)
        settle = setTimeout(restart, 100)
      }
    }),
  ),
)
startApplication()
// Ends with the application, whose exit ends this command too.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => application.kill())

function startApplication() {
  application = fork(join(projectFolder, 'dist', 'main.js'), process.argv.slice(2))
  application.on('exit', (code) => {
    if (!restarting) process.exit(code ?? 1)
    restarting = false
    startApplication()
  })
}

function restart() {
  restarting = true
  application.kill()
}
