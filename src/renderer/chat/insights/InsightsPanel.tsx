import { Dialog } from 'radix-ui';
import { X } from 'lucide-react';
import { cn } from '#renderer/ui/cn.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { raisedStyles, scrimStyles } from '#renderer/ui/layers.ts';
import { returnToPage } from '#renderer/ui/pageFocus.ts';
import { InsightsContent } from './InsightsContent.tsx';
import { useInsightsContext } from './insightsContext.ts';

interface InsightsPanelProps {
  /** A sheet slides in over the window; a panel fills the place that it is given. */
  variant: 'sheet' | 'panel';
  contextTokens: number;
  contextBudget: number;
}

const PANEL_ID = 'chat-insights-panel';

export function InsightsPanel({ variant, ...context }: InsightsPanelProps) {
  const { isOpen, activeTab, openTab, closePanel } = useInsightsContext();
  const content = <InsightsContent activeTab={activeTab} {...context} />;
  if (variant === 'panel') {
    return (
      <div id={PANEL_ID} className="h-full">
        {content}
      </div>
    );
  }
  return (
    <Dialog.Root open={isOpen} onOpenChange={(open) => (open ? openTab(activeTab) : closePanel())}>
      <Dialog.Portal>
        <Dialog.Overlay data-scrim className={scrimStyles} />
        <Dialog.Content
          id={PANEL_ID}
          aria-describedby={undefined}
          onCloseAutoFocus={returnToPage}
          className={cn(
            raisedStyles,
            'rise fixed inset-y-0 right-0 flex w-96 max-w-[calc(100vw-4rem)] flex-col gap-2 rounded-r-none p-4.5 shadow-3 [--ground:var(--raised)]',
          )}
        >
          <Dialog.Title className="text-head">Reasoning</Dialog.Title>
          <div className="min-h-0 flex-1">{content}</div>
          <Dialog.Close asChild>
            <IconButton icon={X} label="Close" className="absolute top-4 right-3" />
          </Dialog.Close>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
