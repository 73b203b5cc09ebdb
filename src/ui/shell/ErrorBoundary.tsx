import { Component, type ReactNode } from 'react'

interface ErrorBoundaryProps {
  /** Stands in place of what can't be drawn. */
  fallback: ReactNode
  children: ReactNode
}

/** React itself writes the error to the console, and the log takes it from there. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
