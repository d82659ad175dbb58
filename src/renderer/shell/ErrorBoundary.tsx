import { Component, type ErrorInfo, type ReactNode } from 'react';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';

/** Announces a caught error on the window, so that a feedback form can pick it up. */
export const BOUNDARY_ERROR_EVENT = 'tavrin:boundary-error';

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Shown instead of the built-in card. */
  fallback?: ReactNode;
  reload?: () => void;
}

/** Keeps a failure while drawing one part of a screen from blanking the whole window. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };
  #retried: Error | undefined;

  static getDerivedStateFromError(error: unknown) {
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    // oxlint-disable-next-line no-console -- the window has no other log
    console.error('[ErrorBoundary]', error, componentStack);
    const detail = {
      message: error.message,
      stack: `${error.stack ?? ''}\nComponent stack:${componentStack ?? ''}`,
    };
    window.dispatchEvent(new CustomEvent(BOUNDARY_ERROR_EVENT, { detail }));
    // The very same error is that of a part which could not be read. Only a new page asks for it again.
    if (error === this.#retried) (this.props.reload ?? (() => location.reload()))();
  }

  #retry = () => {
    this.#retried = this.state.error ?? undefined;
    this.setState({ error: null });
  };

  override render() {
    const { error } = this.state;
    if (!error) return this.props.children;
    return this.props.fallback ?? <ErrorState detail={error.message} onRetry={this.#retry} />;
  }
}
