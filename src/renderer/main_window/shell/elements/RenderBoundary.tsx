import { Component, type ReactNode } from 'react'
import { LostCodeError } from './loadLate.tsx'

interface Props {
  /** What is drawn; after a failure, another subject is tried anew. */
  subject?: string
  /** Stands in for what failed. */
  fallback: (retry: () => void) => ReactNode
  children: ReactNode
}

interface State {
  subject?: string | undefined
  failure: { error: unknown } | null
}

/** Keeps a part that fails to draw from taking everything around it along. */
export class RenderBoundary extends Component<Props, State> {
  override state: State = { failure: null }

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } }
  }

  static getDerivedStateFromProps({ subject }: Props, state: State) {
    return subject === state.subject ? null : { subject, failure: null }
  }

  override render() {
    const { fallback, children } = this.props
    const { failure } = this.state
    if (!failure) return children
    return fallback(() => {
      if (failure.error instanceof LostCodeError) location.reload()
      else this.setState({ failure: null })
    })
  }
}
