import { lazy, memo, Suspense } from 'react';
import { cn } from '../cn.ts';
import type { MarkdownVariant } from './markdownElements.tsx';
import { stripInvokeTags } from './stripInvokeTags.ts';

const MarkdownBody = lazy(async () => ({ default: (await import('./MarkdownBody.tsx')).MarkdownBody }));

interface MarkdownContentProps {
  content: string;
  className?: string;
  variant?: MarkdownVariant;
  /** The message that the text belongs to: its citations open there. */
  citationScopeId?: string;
}

/** Draws markdown that a model or a person wrote. HTML in it shows as text. */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  className,
  variant = 'chat',
  citationScopeId,
}: MarkdownContentProps) {
  const text = stripInvokeTags(content);
  return (
    <div className={cn('markdown-content min-w-0 wrap-anywhere', className)}>
      <Suspense fallback={<p className="whitespace-pre-wrap">{text}</p>}>
        <MarkdownBody text={text} variant={variant} scopeId={citationScopeId} />
      </Suspense>
    </div>
  );
});
