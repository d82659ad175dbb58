import type { ReactNode } from 'react';
import { useAskChat } from '#renderer/shell/askChat.ts';
import { cn } from '#renderer/ui/cn.ts';
import { useFileDrop } from '#renderer/ui/useFileDrop.ts';
import { useComposeText } from './ComposeBar.tsx';
import { requiredReviewOf } from './useSlashItems.ts';

/** Where files are dropped on Home. The chat takes them, and what is written in the compose bar goes on there. */
export function FilesIntoChat({ className, children }: { className: string; children: ReactNode }) {
  const askChat = useAskChat();
  const [text, setText] = useComposeText();
  const { isDragging, dropTarget } = useFileDrop((files) => {
    if (files.length === 0) return;
    // Prepared work keeps the question that its agent must ask, which only Home's own button sends along.
    const isPrepared = requiredReviewOf(text.trim()) !== undefined;
    askChat(isPrepared ? '' : text.trim(), undefined, files);
    if (!isPrepared) setText('');
  });
  return (
    <div
      {...dropTarget}
      className={cn(className, '-outline-offset-2 outline-focus', isDragging && 'outline-2 outline-dashed')}
    >
      {children}
    </div>
  );
}
