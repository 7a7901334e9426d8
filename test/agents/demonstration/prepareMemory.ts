/*
 * Creates a workspace, fills its vault with notes and then points the application's settings at
 * it, with onboarding marked as done. If the workspace folder exists, nothing is touched, not even
 * the settings.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { defaultSettings } from '../../../src/main/settings/appSettings.ts'
import { defaultCommunicationStyle } from '../../../src/shared/records/defaultCommunicationStyle.ts'
import { currentLegalAcceptance } from '../../../src/shared/records/legal.ts'
import { createWorkspace } from '../../../src/workspace/createWorkspace.ts'
import { settleTime } from '../sources/times.ts'
import { notes } from '../story/notes.ts'

/**
 * Gives the application of a new trial the memory of the invented executive. Whoever has tried it before
 * keeps what they have made of it.
 */
export async function prepareMemory(workspace: string, userData: string, files = notes()) {
  if (existsSync(workspace)) return
  await createWorkspace(workspace, {
    executiveName: 'Anna Berg',
    tavrinName: 'Tavrin',
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    communication: { ...defaultCommunicationStyle },
    storageClassification: 'local',
  })
  for (const [index, [path, text]] of Object.entries(files).entries()) {
    const file = join(workspace, 'vault', path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
    // Nobody writes a whole memory in one moment.
    const time = new Date(settleTime(`today-${index + 1} 10:00`))
    // The first note is dated from today-1, the third from today-3, so the order of the files
    // decides their dates.
    utimesSync(file, time, time)
  }

  const file = join(userData, 'settings.json')
  const stored = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : defaultSettings()
  mkdirSync(userData, { recursive: true })
  const chosen = {
    activeWorkspacePath: workspace,
    knownWorkspacePaths: [workspace],
    onboardingComplete: true,
    legalAcceptance: currentLegalAcceptance(),
  }
  // The chosen fields win and other stored settings stay. The list of known workspaces is
  // replaced, not extended, so afterwards it names only this one.
  writeFileSync(file, JSON.stringify({ ...stored, ...chosen }))
}
