/*
 * Presents a mailbox action by the title and detail of its summary, with the raw arguments in a
 * disclosure below for comparison.
 */
import { MailOpen } from 'lucide-react';
import type { MailboxActionSummary } from '#shared/approval/index.ts';
import { RawRequestDisclosure } from './RawRequestDisclosure.tsx';

interface MailboxActionApprovalBodyProps {
  mailbox: MailboxActionSummary;
  /**
   * Goes unchanged to the disclosure; the title and detail are not derived from it here.
   */
  args: Record<string, unknown>;
}

export const MailboxActionApprovalBody = ({
  mailbox: { title, detail },
  args,
}: MailboxActionApprovalBodyProps) => (
  <div className="space-y-3">
    <div className="flex gap-3">
      <span className="grid size-9 shrink-0 place-items-center rounded-full bg-selected text-accent-ink">
        <MailOpen />
      </span>
      <div className="min-w-0">
        <p className="font-medium">{title}</p>
        <p className="text-small text-ink-2">{detail}</p>
      </div>
    </div>
    <RawRequestDisclosure args={args} />
  </div>
);
