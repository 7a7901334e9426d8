import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApplication } from '../../src/main/start/startApplication.ts'
import { createDesktop } from '../../src/platform/createDesktop.ts'
import type { DesktopEncryption } from '../../src/platform/Desktop.ts'
import { makeCipher } from '../../src/platform/system/encryption.ts'
import { prepareMorning } from './prepareMorning.ts'

// The whole application, but its key lies in a file beside the invented conversations: whoever tries it
// out may have no key store, and shouldn't find a key of ours in it.
const desktop = createDesktop()
const encryption: DesktopEncryption = {
  async unlock() {
    const file = join(desktop.application.folders.userData, 'trial.key')
    if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600 })
    return makeCipher(readFileSync(file))
  },
}

startApplication({ ...desktop, encryption, channels: prepareMorning(desktop.channels) })
