import { Component, type ReactNode } from 'react'
import { BootScreen } from './BootScreen.tsx'

/** A screen that fails to draw must not leave an empty window behind. */
export class RenderBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
    return (
      <BootScreen
        failure="Something went wrong while drawing this window. Your memory is safe."
        onRetry={() => location.reload()}
      />
    )
  }
}
