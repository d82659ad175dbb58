/*
 * Shows the catalog of built-in tools as a searchable list in foldable categories, and a single
 * tool in detail. Which tools are off comes in through props and a switch only calls `onToggle`,
 * so it moves once the caller passes the new state. The one state kept here is which categories
 * are folded. A contextual tool gets no switch in either view, and a mark as disabled has no
 * effect on how it is shown.
 */
import { Lock } from 'lucide-react';
import { useState } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import {
  BUILT_IN_TOOL_CATALOG,
  BUILT_IN_TOOL_CATEGORIES,
  type BuiltInToolEntry,
} from '#shared/builtInToolCatalog.ts';

/**
 * `id` can be read only after a test of `kind`, as 'new' has none. The kind also keeps a built-in
 * and a custom tool apart should their ids be equal.
 */
export type ToolSelection = { kind: 'builtin' | 'custom'; id: string } | { kind: 'new' };

interface BuiltInToolsListProps {
  selection: ToolSelection | undefined;
  onSelect: (toolId: string) => void;
  filterQuery: string;
  disabledIds: ReadonlySet<string>;
  onToggle: (toolId: string, enabled: boolean) => void;
}

/**
 * Filters the whole catalog first and then deals the matches out by category, so the number beside
 * a category's name counts its matches, not all its tools.
 */
export function BuiltInToolsList({
  selection,
  onSelect,
  filterQuery,
  disabledIds,
  onToggle,
}: BuiltInToolsListProps) {
  // By category id. A missing entry reads as open, so everything starts open without a list of
  // categories here. The state sits above the filtered groups, so a category that a search hides
  // comes back folded if it was folded before.
  const [folded, setFolded] = useState<Record<string, boolean>>({});
  // The three texts are searched one by one, so a query cannot match across the end of the name
  // into the description. An empty query is contained in every text and keeps the whole catalog.
  const found = BUILT_IN_TOOL_CATALOG.filter(({ displayName, description, id }) =>
    [displayName, description, id].some((text) => text.toLowerCase().includes(filterQuery.toLowerCase())),
  );
  // Without this an empty sheet would remain, since each category below would give null.
  if (found.length === 0) return null;
  const row = ({ id, displayName, description, contextual }: BuiltInToolEntry) => {
    // A contextual tool does not read as off even when its id is in the set.
    const isOff = !contextual && disabledIds.has(id);
    const isSelected = selection?.kind === 'builtin' && selection.id === id;
    return (
      <li
        key={id}
        className={cn(
          'flex items-center gap-3 rounded-2 pr-2',
          isSelected ? 'bg-selected' : 'hover:bg-hover',
        )}
      >
        <button
          type="button"
          onClick={() => onSelect(id)}
          className="flex min-h-8 min-w-0 flex-1 items-center gap-2 rounded-2 py-1 pl-2 text-left"
        >
          <span
            className={cn(
              'size-1.5 shrink-0 rounded-full',
              contextual ? 'bg-running-ink' : isOff ? 'bg-ink-3' : 'bg-done-ink',
            )}
          />
          <span className={cn('w-48 shrink-0 font-medium', isOff && 'text-ink-2')}>{displayName}</span>
          <span className="min-w-0 text-ink-2">{description}</span>
        </button>
        {contextual ? (
          <Lock role="img" aria-label="Cannot be switched off" className="mx-2 text-ink-3" />
        ) : (
          <Switch
            label={displayName}
            labelHidden
            checked={!isOff}
            onCheckedChange={(on) => onToggle(id, on)}
          />
        )}
      </li>
    );
  };
  return (
    <Sheet className="divide-y divide-line text-ui">
      {BUILT_IN_TOOL_CATEGORIES.map(({ id, label }) => {
        // Categories follow the order of `BUILT_IN_TOOL_CATEGORIES`, and tools that of the
        // catalog. A tool whose category is not in that list would be found but drawn nowhere, so
        // a new category has to be added there too.
        const tools = found.filter(({ category }) => category === id);
        return tools.length === 0 ? null : (
          <Disclosure
            key={id}
            className="px-4 py-2"
            indent={false}
            open={!folded[id]}
            onOpenChange={(open) => setFolded({ ...folded, [id]: !open })}
            label={
              <>
                <b className="text-ink">{label}</b> {tools.length}
              </>
            }
          >
            <ul className="-mx-2">{tools.map(row)}</ul>
          </Disclosure>
        );
      })}
    </Sheet>
  );
}

interface BuiltInToolDetailProps {
  tool: BuiltInToolEntry;
  isDisabled: boolean;
  onToggle: (enabled: boolean) => void;
}

/** Stands under the tool's name. */
export function BuiltInToolDetail({ tool, isDisabled, onToggle }: BuiltInToolDetailProps) {
  // `contextual` is tested first, so `isDisabled` does not count for such a tool.
  const [state, meaning] = tool.contextual
    ? [
        'Contextual Tool',
        'This tool is only available when relevant context is active (e.g., when editing an artifact). It cannot be disabled.',
      ]
    : isDisabled
      ? ['Disabled', 'Agents cannot use this tool. Enable to make it available.']
      : ['Enabled', 'Agents can use this tool during action mode.'];
  return (
    <div className="grid gap-2 text-ui">
      <Pill className="w-fit">Built-in</Pill>
      <p>{tool.description}</p>
      <p className="text-ink-2">
        Category: {BUILT_IN_TOOL_CATEGORIES.find(({ id }) => id === tool.category)?.label}
      </p>
      <p className="text-ink-2">
        Tool ID: <code className="font-mono text-small">{tool.id}</code>
      </p>
      <div className="mt-2 flex items-center justify-between gap-3 rounded-2 bg-well p-3">
        <div>
          <b>{state}</b>
          <p className="text-ink-2">{meaning}</p>
        </div>
        {!tool.contextual && (
          <Switch label={tool.displayName} labelHidden checked={!isDisabled} onCheckedChange={onToggle} />
        )}
      </div>
    </div>
  );
}
