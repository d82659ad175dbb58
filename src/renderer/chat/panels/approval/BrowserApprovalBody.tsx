import { Monitor, TriangleAlert } from 'lucide-react';
import type { ApprovalPresentation } from '#shared/approval/index.ts';

interface BrowserApprovalBodyProps {
  presentation: Extract<ApprovalPresentation, { kind: 'browser' }>;
  /** Why the owner is asked. */
  reason?: string;
}

export const BrowserApprovalBody = ({
  presentation: { consequence, destination, browser },
  reason,
}: BrowserApprovalBodyProps) => (
  <div className="space-y-3">
    <p className="wrap-anywhere text-ink-2">{consequence}</p>
    {browser.text && (
      <div className="rounded-2 border border-line bg-sheet px-3 py-2">
        <h4 className="text-small text-ink-3">Text</h4>
        <p className="font-mono text-small break-all whitespace-pre-wrap">{browser.text}</p>
      </div>
    )}
    {reason && (
      <p className="flex gap-2">
        <TriangleAlert className="mt-px text-needs-ink" />
        <span className="min-w-0 wrap-anywhere whitespace-pre-line">{reason}</span>
      </p>
    )}
    {destination && (
      <p className="flex gap-2 text-ink-2">
        <Monitor className="mt-px" />
        <span className="min-w-0 wrap-anywhere">{destination}</span>
      </p>
    )}
  </div>
);
