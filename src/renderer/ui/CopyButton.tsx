/*
 * Copies a text to the clipboard and confirms it on the button itself, by icon and label, for two
 * seconds; a refused copy leaves the button as it is and shows a toast instead.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { IconButton } from './IconButton.tsx';

interface CopyButtonProps {
  text: string;
  /** Says what is copied: "Copy code". */
  label: string;
  className?: string;
}

export function CopyButton({ text, label, className }: CopyButtonProps) {
  const [copied, setCopied] = useState(false);

  useEffect(() => {
    if (!copied) return;
    // Copying again within the two seconds does not restart the timer, since `copied` is already
    // true and the effect does not run anew.
    const timer = setTimeout(() => setCopied(false), 2000);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => toast.error("That couldn't be copied. Select the text and copy it by hand."),
    );

  return (
    <IconButton
      icon={copied ? Check : Copy}
      label={copied ? 'Copied' : label}
      className={className}
      onClick={copy}
    />
  );
}
