import { Component, type ReactNode } from 'react'

interface Props {
  /** What is drawn; after a failure, another subject is tried anew. */
  subject?: string
  /** Stands in for what failed. */
  fallback: (retry: () => void) => ReactNode
  children: ReactNode
}

interface State {
  subject?: string | undefined
  failed: boolean
}

/** Keeps a part that fails to draw from taking everything around it along. */
export class RenderBoundary extends Component<Props, State> {
  override state: State = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  static getDerivedStateFromProps({ subject }: Props, state: State) {
    return subject === state.subject ? null : { subject, failed: false }
  }

  override render() {
    const { fallback, children } = this.props
    return this.state.failed ? fallback(() => this.setState({ failed: false })) : children
  }
}
