import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from './Button.tsx';

interface WizardErrorBoundaryProps {
  tag: string;
  onReset?: () => void;
  /** Given where the wizard's own buttons are the only way out, for they are gone with it. */
  onLeave?: () => void;
  children: ReactNode;
}

/** Shows a warning in place of a wizard that could not be drawn. `tag` names it in the console. */
export class WizardErrorBoundary extends Component<WizardErrorBoundaryProps, { message?: string }> {
  override state: { message?: string } = {};

  static getDerivedStateFromError = (error: unknown) => ({
    message: error instanceof Error ? error.message : String(error),
  });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    // oxlint-disable-next-line no-console -- the window has no other log
    console.error(this.props.tag, error, componentStack);
  }

  private readonly reset = () => {
    this.setState({ message: undefined });
    this.props.onReset?.();
  };

  override render() {
    const { children, onLeave } = this.props;
    if (this.state.message === undefined) return children;
    return (
      <div role="alert" className="grid justify-items-start gap-2 text-ui">
        <h3 className="text-title">Something went wrong in the wizard</h3>
        <p className="text-ink-2">{this.state.message}</p>
        <div className="flex gap-2">
          <Button onClick={this.reset}>Try Again</Button>
          {onLeave && (
            <Button variant="quiet" onClick={onLeave}>
              Close
            </Button>
          )}
        </div>
      </div>
    );
  }
}
