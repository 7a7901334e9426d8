import type { CaptureReceipt, CaptureStatus } from '../../../shared/records/taskCapture.ts'

export interface WorkspaceTaskCapture {
  status?(): Promise<CaptureStatus>
  /** The last receipts, the newest first. */
  activity?(limit: number): Promise<CaptureReceipt[]>
}

/** Finds tasks in what mail and calendar bring, so it comes after both. */
export async function openTaskCapture(): Promise<WorkspaceTaskCapture> {
  return {}
}
