/*
 * Shows a row of buttons, one for each item that waits for the owner, with its count beside the
 * label. A press hands the item's `href` to `onNavigate`, so the parent decides how to get there.
 * With no items nothing is rendered, not even the wrapper, which would otherwise take up spacing.
 */
import type { AttentionItem } from '#shared/homepage.ts';
import { attentionIcon } from './launchpadIcons.ts';

interface AttentionStripProps {
  items: readonly AttentionItem[];
  onNavigate: (path: string) => void;
}

/** What the owner should look at first. */
export function AttentionStrip({ items, onNavigate }: AttentionStripProps) {
  if (items.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {items.map(({ id, icon, label, count, href }) => {
        const Icon = attentionIcon(icon);
        return (
          <button
            key={id}
            type="button"
            onClick={() => onNavigate(href)}
            className="flex h-8 items-center gap-2 rounded-2 border border-line-2 px-3 text-ui font-medium hover:bg-hover"
          >
            <Icon className="size-3.5! text-ink-2" />
            {label}
            <span className="rounded-full bg-needs-tint px-1.75 text-small text-needs-ink">{count}</span>
          </button>
        );
      })}
    </div>
  );
}
