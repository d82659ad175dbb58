import { ExternalLink as Icon } from 'lucide-react';
import type { ReactNode } from 'react';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { cn } from '#renderer/ui/cn.ts';

/** Whether a whole text is the address of a web page. */
export const isUrl = (text: string): boolean => !/\s/.test(text) && isExternalWebUrl(text);

interface ExternalLinkProps {
  url: string;
  marked?: boolean;
  className?: string;
  children: ReactNode;
}

/** Opens a web page in the owner's browser. Tools say what they like: any other address stays text. */
export function ExternalLink({ url, marked = false, className, children }: ExternalLinkProps) {
  if (!isUrl(url)) return <span className={className}>{children}</span>;
  return (
    <a
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      className={cn(
        'text-accent-ink underline decoration-line-2 underline-offset-3 hover:decoration-current',
        className,
      )}
    >
      {children}
      {marked && <Icon className="ml-1 inline size-3! align-baseline" />}
    </a>
  );
}
