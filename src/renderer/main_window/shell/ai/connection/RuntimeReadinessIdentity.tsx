/*
 * Shows a runtime's name with the label, detail and tone that runtimeReadinessLabel derives from
 * its health.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import styles from './connection.module.css'
import { runtimeReadinessLabel } from './runtimeReadinessLabel.ts'

/** Which program stands behind a provider, and how it is. */
export function RuntimeReadinessIdentity({ status }: { status: RuntimeDescriptor }) {
  const { label, detail, tone } = runtimeReadinessLabel(status.health)
  // Warning and danger share the triangle and differ only by data-tone. A runtime that merely
  // lacks a sign-in has the tone 'good' and gets the check mark.
  const Icon = tone === 'good' ? CircleCheck : TriangleAlert
  return (
    <div className={styles.identity} data-tone={tone}>
      <Icon size={18} strokeWidth={1.75} aria-hidden />
      <p>
        <strong>{status.runtimeDisplayName}</strong> <span>{label}</span>
      </p>
      <small>{detail}</small>
    </div>
  )
}
