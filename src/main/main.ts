/*
 * Hands the platform's desktop to the application and starts it.
 */
import { createDesktop } from '../platform/createDesktop.ts'
import { startApplication } from './start/startApplication.ts'

startApplication(createDesktop())
