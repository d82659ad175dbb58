import { useVirtualizer } from '@tanstack/react-virtual';
import type { inferRouterOutputs } from '@trpc/server';
import { EyeOff } from 'lucide-react';
import { useMemo, useRef, type ReactNode } from 'react';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { cn } from '#renderer/ui/cn.ts';
import { dateAndTime } from '#renderer/ui/dateAndTime.ts';
import { useDay } from '#renderer/ui/useMinute.ts';
import { groupByDate, truncate2 } from './memoryTexts.ts';

/** More than two lines hold, so that a text ends where its lines do. */
const PREVIEW_CHARS = 200;

export type MemoryItem = inferRouterOutputs<AppRouter>['memory']['list'][number];
export type Selection = { kind: 'item'; id: string } | { kind: 'fact'; factKey: string } | null;

interface ListProps {
  selection: Selection;
  onSelect: (selection: Selection) => void;
}

interface MemoryRowProps {
  label: string;
  text: string;
  on: boolean;
  onClick: () => void;
  mark?: ReactNode;
}

export function MemoryRow({ label, text, on, onClick, mark }: MemoryRowProps) {
  return (
    <button
      type="button"
      aria-current={on}
      onClick={onClick}
      className={cn(
        'flex min-h-12 w-full items-center py-1.5 gap-2 rounded-2 px-2.5 text-left text-ui -outline-offset-2',
        on ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <span className="grid min-w-0 flex-1">
        <span title={label} className="line-clamp-2 font-semibold wrap-anywhere">
          {label}
        </span>
        <span title={text} className="line-clamp-2 text-small wrap-anywhere text-ink-2">
          {text}
        </span>
      </span>
      {mark}
    </button>
  );
}

function DatedRow({ item, selection, onSelect }: ListProps & { item: MemoryItem }) {
  const preview = useMemo(() => truncate2(item.content, PREVIEW_CHARS), [item.content]);
  return (
    <MemoryRow
      label={item.title ?? preview}
      text={item.title ? preview : (item.sessionTitle ?? dateAndTime(item.createdAt))}
      on={selection?.kind === 'item' && selection.id === item.id}
      onClick={() => onSelect({ kind: 'item', id: item.id })}
    />
  );
}

/** Only the rows in view are drawn, and only their content is read. */
export function DatedList({ items, ...list }: ListProps & { items: MemoryItem[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  const day = useDay();
  const rows = useMemo(
    () => groupByDate(items, new Date(day)).flatMap((group) => [group.label, ...group.items]),
    [items, day],
  );
  // eslint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoized part
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => 48,
    overscan: 8,
  });
  return (
    <div ref={scroller} className="h-full overflow-y-auto">
      <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const row = rows[index] ?? '';
          return (
            <div
              key={typeof row === 'string' ? row : row.id}
              ref={virtualizer.measureElement}
              data-index={index}
              className="absolute inset-x-0"
              style={{ top: start }}
            >
              {typeof row === 'string' ? (
                <h2 className="kind px-2.5 pt-3 pb-1">{row}</h2>
              ) : (
                <DatedRow item={row} {...list} />
              )}
            </div>
          );
        })}
      </div>
    </div>
  );
}

export const useAboutFacts = (workspaceId: string) =>
  api.memory.listFacts.useQuery({ workspaceId }, { refetchOnMount: 'always' });

export function MemoryFactsList({ workspaceId, selection, onSelect }: ListProps & { workspaceId: string }) {
  const { data, error } = useAboutFacts(workspaceId);
  const leftOut = data?.facts.filter(({ inBriefing }) => !inBriefing).length ?? 0;
  return (
    <>
      <p className="p-2.5 text-small text-ink-2">
        Short facts about your business that every teammate sees in every room and chat: payment terms, where
        you're based, what you sell. Only what you confirm or type is here.
      </p>
      {error && (
        <p role="alert" className="p-2.5 text-ui text-failed-ink">
          {error.message}
        </p>
      )}
      {data?.facts.length === 0 && (
        <p className="p-2.5 text-ui">Nothing here yet. Answers you give on Home show up here too.</p>
      )}
      {data?.facts.map(({ factKey, label, value, inBriefing }) => (
        <MemoryRow
          key={factKey}
          label={label}
          text={value}
          on={selection?.kind === 'fact' && selection.factKey === factKey}
          onClick={() => onSelect({ kind: 'fact', factKey })}
          mark={
            !inBriefing && <EyeOff role="img" aria-label="Agents don't see this one" className="text-ink-3" />
          }
        />
      ))}
      {leftOut > 0 && (
        <p className="p-2.5 text-small text-needs-ink">
          {leftOut} {leftOut === 1 ? 'fact' : 'facts'} over the size limit agents receive.
        </p>
      )}
    </>
  );
}
