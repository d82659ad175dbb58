import type { ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';

const tones = {
  neutral: 'bg-well text-ink-2',
  needs: 'bg-needs-tint text-needs-ink',
  running: 'bg-running-tint text-running-ink',
  failed: 'bg-failed-tint text-failed-ink',
};

interface NoticeProps {
  tone?: keyof typeof tones;
  /** A failure interrupts a screen reader, unless this says otherwise. */
  role?: 'status';
  actions?: ReactNode;
  children: ReactNode;
}

/** A line across the document, between its toolbar and its text. */
export function Notice({ tone = 'neutral', role, actions, children }: NoticeProps) {
  return (
    <div
      role={role ?? (tone === 'failed' ? 'alert' : 'status')}
      className={cn(
        'flex min-h-10 shrink-0 flex-wrap items-center gap-2 border-b border-line px-4 py-1.5 text-ui',
        tones[tone],
      )}
    >
      <p className="min-w-48 flex-1">{children}</p>
      {actions}
    </div>
  );
}

/** A document that cannot be edited, under the reason why. */
export function ReadOnlyText({ text, children }: { text: string; children: ReactNode }) {
  return (
    <>
      <Notice>{children}</Notice>
      {text !== '' && (
        <pre
          role="region"
          aria-label="Document text"
          tabIndex={0}
          className="min-h-0 flex-1 overflow-auto p-8 font-mono text-ui whitespace-pre-wrap"
        >
          {text}
        </pre>
      )}
    </>
  );
}

export const Loading = () => <LoadingRows rows={3} className="mx-auto w-full max-w-[44rem] pt-6" />;
