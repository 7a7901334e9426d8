/*
 * Checks importProblem with pairs of a file and a module as its import would name it. An empty
 * string means that the import is allowed, any other text that it is not.
 */
import { expect, test } from 'vitest'
import { importProblem } from '../scripts/importRules.js'

// Relative modules start from the folder of the file: the first row leads to
// src/renderer/main_window/shell/elements/Button.tsx.
test.each([
  ['src/renderer/main_window/conversations/Page.tsx', '../shell/elements/Button.tsx'],
  ['src/renderer/main_window/conversations/Page.tsx', './transcript/Turn.tsx'],
  [
    'src/renderer/main_window/shell/client/requests.ts',
    '../../../../shared/runtime/buildToolList.ts',
  ],
  ['src/renderer/main_window/shell/root/pages.tsx', '../../today/Page.tsx'],
  ['src/tasks/TaskService.ts', '../workspace/repository/MemoryRepository.ts'],
  ['src/tasks/TaskService.ts', '../platform/Desktop.ts'],
  ['src/tasks/TaskService.ts', 'node:path'],
  ['src/health-worker/health-worker.ts', '../platform/service/ParentChannel.ts'],
  ['src/main/start/startServices.ts', '../../tasks/TaskService.ts'],
])('%s may import %s', (file, module) => {
  expect(importProblem(file, module)).toBe('')
})

// Some rows lie close to allowed ones: TaskService may import Desktop.ts from platform, but not
// createDesktop.ts.
test.each([
  ['src/renderer/main_window/today/Page.tsx', '../../../tasks/TaskService.ts'],
  ['src/renderer/main_window/today/Page.tsx', '../../../shared/node/sha256Hex.ts'],
  ['src/renderer/main_window/today/Page.tsx', 'node:fs'],
  ['src/renderer/main_window/today/Page.tsx', '../shell/root/pages.tsx'],
  ['src/shared/records/tasks.ts', '../node/sha256Hex.ts'],
  ['src/shared/node/storage/RecordFile.ts', '../../../workspace/readManifest.ts'],
  ['src/tasks/TaskService.ts', '../main/ShellState.ts'],
  ['src/tasks/TaskService.ts', '../platform/createDesktop.ts'],
  ['src/health-worker/rules.ts', '../workspace/repository/MemoryRepository.ts'],
  ['src/health-worker/rules.ts', '../agent-worker/run/runAgent.ts'],
  ['src/main/main.ts', '../renderer/main_window/main.tsx'],
])('%s must not import %s', (file, module) => {
  // Any text will do here, so the wording of a problem can change freely.
  expect(importProblem(file, module)).not.toBe('')
})
