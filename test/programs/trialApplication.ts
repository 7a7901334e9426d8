/*
 * Starts the application with the real desktop layer, except that encryption comes from the user
 * data folder and the channels go through `prepareMorning`; both are named after the spread, so
 * they win.
 */
import { startApplication } from '../../src/main/start/startApplication.ts'
import { createDesktop } from '../../src/platform/createDesktop.ts'
import { trialEncryption } from '../support/trialEncryption.ts'
import { prepareMorning } from './prepareMorning.ts'

// The whole application, with a key of its own.
const desktop = createDesktop()
const encryption = trialEncryption(desktop.application.folders.userData)

startApplication({ ...desktop, encryption, channels: prepareMorning(desktop.channels) })
