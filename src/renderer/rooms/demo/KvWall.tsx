/*
 * Draws the records of the current demo room as a scrolling list of cards. The room's key selects
 * the query, while the config's program id selects the descriptor that says which payload key
 * holds the status. That status is read once per record: raw, it picks the pill's tone, and in
 * readable form it labels the pill and tells the detail line what not to repeat.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { textOf } from '#shared/isRecord.ts';
import { readableName } from '#shared/readableName.ts';
import { DEMO_RECORD_TYPES } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';
import { kvDetailLine, type KvConfig } from './kvConfigs.ts';

/**
 * Raw status values whose pill is drawn as done. A status outside this set, including a missing
 * one, is drawn as needing someone.
 */
const SETTLED = new Set(['on_track', 'quoted', 'for_information', 'posted']);

export function useDemoRecords() {
  return api.programs.demoRecords.useQuery(useRoom().key);
}

/** The records that a demo room looks after. */
export function KvWall({ config, name }: { config: KvConfig; name: string }) {
  const { data, error, refetch } = useDemoRecords();
  const descriptor = DEMO_RECORD_TYPES[config.programId];
  // The error is tested before the data, so a failed refetch replaces a list that had already
  // loaded with the retry screen.
  if (error) return <ErrorState text={error.message} onRetry={() => void refetch()} />;
  if (!data) return <LoadingRows />;
  return (
    // eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by keyboard
    <ul
      aria-label={`Records of ${name}`}
      tabIndex={0}
      className="grid content-start gap-2 overflow-y-auto p-1"
    >
      {data.map(({ id, headline, payload }) => {
        const status = textOf(payload[descriptor.statusKey]) ?? '';
        const statusLabel = readableName(status);
        return (
          <li key={id} className="rounded-3 bg-sheet px-4 py-3 text-ui wrap-anywhere shadow-1">
            <div className="flex flex-wrap items-start justify-between gap-x-3 gap-y-1">
              <h2 className="font-medium">{headline}</h2>
              <Pill tone={SETTLED.has(status) ? 'done' : 'needs'}>{statusLabel}</Pill>
            </div>
            <p className="mt-0.5 text-small text-ink-2">{kvDetailLine(descriptor, payload, statusLabel)}</p>
            <p className="mt-1.5">{textOf(payload.summary)}</p>
          </li>
        );
      })}
    </ul>
  );
}
