import { Brain } from 'lucide-react';
import { useState } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';

interface ReasoningBlockViewProps {
  content: string;
  complete: boolean;
  /** Stays open when it is complete. */
  defaultExpanded?: boolean;
}

/** What the model thought before it went on. Open while it comes, then folded away by itself, once. */
export function ReasoningBlockView({ content, complete, defaultExpanded = false }: ReasoningBlockViewProps) {
  const [open, setOpen] = useState(!complete || defaultExpanded);
  const [wasComplete, setWasComplete] = useState(complete);
  if (complete && !wasComplete) {
    setWasComplete(true);
    if (!defaultExpanded) setOpen(false);
  }
  return (
    <Disclosure
      open={open}
      onOpenChange={setOpen}
      label={
        <>
          <Brain className="size-3.5!" />
          Reasoning
          {!complete && <span className="size-1.5 animate-pulse rounded-full bg-running" />}
        </>
      }
    >
      {/* While it grows, its end stays in view. */}
      <div className={cn(!complete && 'flex max-h-32 flex-col-reverse overflow-hidden')}>
        <p className="text-small wrap-anywhere whitespace-pre-wrap text-ink-3">{content.trim()}</p>
      </div>
    </Disclosure>
  );
}
