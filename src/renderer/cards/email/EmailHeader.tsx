import { ExternalLink } from 'lucide-react';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';

/** Empty for what is no time. */
export function emailTime(value = ''): string {
  return Number.isNaN(Date.parse(value)) ? '' : dateAndTime(value);
}

export const OpenInGmailIcon = ({ onOpen, disabled = false }: { onOpen: () => void; disabled?: boolean }) => (
  <IconButton
    icon={ExternalLink}
    label="Open in Gmail"
    className="-my-1"
    disabled={disabled}
    onClick={onOpen}
  />
);

interface EmailHeaderProps {
  sender: string | null | undefined;
  time: string | undefined;
  onOpenGmail: (() => void) | undefined;
}

export const EmailHeader = ({ sender, time, onOpenGmail }: EmailHeaderProps) => (
  <div className="flex items-center gap-1 text-small text-ink-3">
    <span className="min-w-0 wrap-anywhere">{[sender, time].filter(Boolean).join(' · ')}</span>
    {onOpenGmail && <OpenInGmailIcon onOpen={onOpenGmail} />}
  </div>
);
