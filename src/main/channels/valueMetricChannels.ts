/*
 * Answers the value metric channels from the metrics service of the open workspace, looked up anew
 * for each request.
 */
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerValueMetricChannels(
  register: RegisterChannel,
  { shell }: { shell: ShellState },
) {
  const metrics = () => {
    // Called for its check alone; the id is not used.
    shell.workspace.requireWorkspaceId()
    return shell.workspace.require('metrics').service
  }

  register('value-metrics.catalog', () => metrics().catalog())
  register('value-metrics.query', ({ metricId, period }) => metrics().query(metricId, period))
}
